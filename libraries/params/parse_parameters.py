"""Parser of parameters.schema, whose header explains the format."""
import re
from dataclasses import dataclass, field

PLAIN = 'bool int uint size text length feed area angle number point2 point3 dir3 box2 matrix frame'.split()

USUAL_DEFAULTS = {'bool': 'false', 'point2': '0 0', 'point3': '0 0 0', 'dir3': '0 0 0'} | \
    dict.fromkeys('int uint size length feed area angle number'.split(), '0')

SHORT_REMARKS = {
    'unused': 'unused: kept in files, but changes no toolpath',
    'checked': 'changes no toolpath, but without a direction it raises in jobs with a working coordinate system'}


@dataclass
class Value:
    kind: str                # 'bool', 'length', 'enum', 'class', 'pointer', 'list', ...
    type: str = ''           # the full name behind enum, class and pair
    element: 'Value' = None  # what a list or pointer holds; the second part of a pair
    key: str = ''
    default: str = ''
    source: str = ''         # set when the value is not stored in the class
    marks: dict = field(default_factory=dict)  # 'getter' -> its name, ...
    remark: str = ''         # what hosts should know


@dataclass
class Class:
    name: str
    base: str
    view: str                # the header of a class that is written elsewhere
    values: list = field(default_factory=list)
    enums: dict = field(default_factory=dict)  # full name -> [(number, text)]
    methods: list = field(default_factory=list)


def parse_kind(words):
    """Takes the words of a kind off the list."""
    kind = words.pop(0)
    if kind in ('enum', 'class'):
        return Value(kind, words.pop(0))
    if kind == 'pair':
        return Value(kind, words.pop(0), parse_kind(words))
    if kind == 'list':
        return Value(kind, element=parse_kind(words))
    if kind == 'pointer':
        return Value(kind, element=parse_kind(words) if words[0] in PLAIN else Value('class', words.pop(0)))
    if kind not in PLAIN:
        raise ValueError(f'unknown kind {kind}')
    return Value(kind)


def parse_remark(text):
    remark = ', '.join(part for part in re.split('[,;] ', text) if part not in ('chosen', 'unit to confirm'))
    return SHORT_REMARKS.get(remark, remark)


def parse_value(line):
    body, _, remark = re.sub(r'\s+# ', '\n', line.rstrip(), count=1).partition('\n')
    words = re.sub(r'\[[^\]]+\]', '', body).split()
    key = words.pop(0)
    value = parse_kind(words)
    value.key = key
    value.remark = parse_remark(remark)
    value.marks = {mark: rest for mark, rest in re.findall(r'\[(\w+) ?([^\]]*)\]', body)}
    if words[:1] == ['=']:
        value.source = ' '.join(words[1:])
    else:
        value.default = ' '.join(words) or USUAL_DEFAULTS.get(value.kind, '')
    return value


def parse_texts(line):
    return [(int(number), text) for number, text in re.findall(r'(-?\d+) "([^"]*)"', line)]


def resolve(value, inside, classes, enums):
    """Replaces a name by the full one, as C++ finds it inside a class, and fills in the usual default."""
    if value.element:
        resolve(value.element, inside, classes, enums)
    if not value.type:
        return
    known = classes if value.kind == 'class' else enums
    while inside and f'{inside}::{value.type}' not in known:
        inside = inside.rpartition('::')[0]
    value.type = f'{inside}::{value.type}' if inside else value.type
    if value.type not in known:
        raise SystemExit(f'parameters.schema: {value.key or "a list"} has the unknown type {value.type}')
    if value.kind == 'enum':
        value.default = value.default or str(enums[value.type][0][0])


def parse(path):
    """Returns the classes and all enumerations by their full names."""
    classes, enums, current, texts = {}, {}, None, []
    for number, line in enumerate(open(path, encoding='utf8'), 1):
        if not line.strip() or line.startswith('#'):
            continue
        word, indented = line.split()[0], line[0].isspace()
        try:
            if re.match(r'\s+-?\d+ "', line):
                texts += parse_texts(line)
            elif re.match(r'\s*enum \w+\s+-?\d+ "', line):
                texts = parse_texts(line)
                name = line.split()[1]
                enums[f'{current.name}::{name}' if indented else name] = texts
                if indented:
                    current.enums[name] = texts
            elif word in ('class', 'view') and not indented:
                name, _, rest = line.split(None, 1)[1].strip().partition(' : ' if word == 'class' else ' in ')
                if name in classes:
                    raise ValueError(f'{name} stands twice')
                current = classes[name] = Class(name, *((rest, '') if word == 'class' else ('', rest)))
            elif word == 'method':
                current.methods.append(line.split(None, 1)[1].strip())
            else:
                current.values.append(parse_value(line))
        except (ValueError, IndexError, AttributeError) as error:
            raise SystemExit(f'{path}:{number}: {error}')
    for cls in classes.values():
        for value in cls.values:
            resolve(value, cls.name, classes, enums)
    return classes, enums
