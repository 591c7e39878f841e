"""Makes the machining parameter classes and their tables from parameters.schema.

usage: generate_parameters.py SCHEMA ROOT_FOLDER

Every class gets a header of its own, which only names the classes that it holds: what uses one class is not
compiled again when another one changes. The sources are a few files of about equal size.
"""
import re
import sys
from pathlib import Path

from parse_parameters import parse

SOURCES = 6
FOLDER = 'params'
NOTE = '// Made from parameters.schema: change that file instead.\n'
POINT3 = 'cadcam::krTPoint3d<double>'
# kind in the schema: C++ type, kind in the table, header
KINDS = {
    'bool': ('bool', 'Bool', ''), 'int': ('int', 'Int', ''), 'uint': ('unsigned int', 'UInt', ''),
    'size': ('size_t', 'Size', ''), 'text': ('misc::krstring', 'Text', ''),
    'length': ('double', 'Length', ''), 'feed': ('double', 'Feed', ''), 'area': ('double', 'Area', ''),
    'angle': ('double', 'Angle', ''), 'number': ('double', 'Number', ''),
    'point2': ('cadcam::krTPoint2d<double>', 'Point2', 'mathdef/krtpoint.h'),
    'point3': (POINT3, 'Point3', 'mathdef/krtpoint.h'), 'dir3': (POINT3, 'Direction3', 'mathdef/krtpoint.h'),
    'box2': ('cadcam::kr2dBoundingBox<double>', 'Box2', 'mathdef/krboundingbox.h'),
    'matrix': ('cadcam::krMatrix<double, 4, 4>', 'Matrix', 'mathdef/krmatrix.h'),
    'frame': ('krCoordinateSystem', 'Frame', 'mathdef/krcoordinatesystem.h')}
BY_VALUE = 'bool int uint size length feed area angle number enum'.split()
# Parts of an axis definition: the key there, the getter, the call that writes the part and keeps the other.
AXIS_PARTS = {
    'base': ('BasePoint', 'GetBasePoint()', 'SetBasePointAndDirection(value, {0}->GetSyncronizedDirection())'),
    'direction': ('Direction', 'GetSyncronizedDirection()',
                  'SetBasePointAndDirection({0}->GetBasePoint(), value)'),
    'start': ('BasePoint', 'GetBasePoint()', 'SetBasePointAndEndPoint(value, {0}->GetEndPoint())'),
    'end': ('EndPoint', 'GetEndPoint()', 'SetBasePointAndEndPoint({0}->GetBasePoint(), value)')}
DUMP_FORMS = {('dump', 'key'): 'KeyOnly', ('dump', 'twice'): 'KeyTwice', ('required', ''): 'Required'}

classes, enums = {}, {}


def outermost(name):
    """The class whose header holds a class or enumeration; '' for enumerations of no class."""
    parts = name.split('::')
    return next((x for x in ('::'.join(parts[:i + 1]) for i in range(len(parts))) if x in classes), '')


def header_of(name):
    owner = outermost(name)
    return f'{FOLDER}/{owner.rpartition("::")[2].lower() or "sharedenums"}.h'


def short(name):
    return name.rpartition('::')[2]


def all_values(cls):
    """The values of a class and its bases in the order of their keys."""
    inherited = all_values(classes[cls.base]) if cls.base else []
    return sorted(cls.values + inherited, key=lambda v: v.key.lower())


def cpp_type(v):
    if v.kind in ('enum', 'class'):
        return v.type
    if v.kind == 'pointer':
        return f'misc::krAutoPointer<{cpp_type(v.element)}>'
    if v.kind == 'list':
        return f'std::vector<{cpp_type(v.element)}>'
    if v.kind == 'pair':
        return f'std::pair<{v.type}, {cpp_type(v.element)}>'
    return KINDS[v.kind][0]


def getter(v):
    return v.marks.get('getter') or f'Get{v.key}'


def source(v):
    """The kind of a source and what it names: ('direction', 'StartAxisDef'), ('ExtensionParams', '')."""
    return re.match(r'(\w*)[( ]*(\w*)', v.source).groups()


# Classes


class Functions:
    """Getters and setters. Those that need the classes which the header only names are defined in the source."""

    def __init__(self, cls):
        self.cls, self.declared, self.defined = cls, '', ''

    def add(self, result, signature, body, in_header=True):
        self.declared += f'  {result} {signature}' + (f' {{ {body} }}\n' if in_header else ';\n')
        if not in_header:
            self.defined += f'{result} {self.cls.name}::{signature} {{ {body} }}\n'

    def add_value(self, v):
        type_, (word, name) = cpp_type(v), source(v)
        result = type_ if v.kind in BY_VALUE else f'const {type_}&'
        set_ = f'Set{v.key}({type_ if v.kind in BY_VALUE else result} value)'
        if v.remark:
            self.declared += f'  // {v.remark[0].upper()}{v.remark[1:]}.\n'
        if not word:
            self.add_stored(v, type_, result, set_)
        elif word == 'function':
            self.declared += f'  {type_} {getter(v)}() const;\n'
        elif word == 'constant':
            self.add(type_, f'{getter(v)}() const', f'return {name};')
        elif word == 'count':
            self.add(type_, f'{getter(v)}() const', f'return m_{name}.size();', False)
        elif word in AXIS_PARTS:
            _, get, put = AXIS_PARTS[word]
            self.add(result, f'{getter(v)}() const', f'return m_{name}->{get};', False)
            self.add('void', set_, f'm_{name}->{put.format("m_" + name)};', False)
        else:
            self.add(result, f'{getter(v)}() const', f'return m_{word}->{getter(v)}();', False)
            if v.kind == 'class':
                self.add(f'{type_}&', f'{getter(v)}()', f'return m_{word}->{getter(v)}();', False)
            self.add('void', set_, f'm_{word}->Set{v.key}(value);', False)

    def add_stored(self, v, type_, result, set_):
        member = f'*m_{v.key}' if v.kind == 'class' or 'required' in v.marks else f'm_{v.key}'
        if 'required' in v.marks:
            result = f'const {cpp_type(v.element)}&'
        self.add(result, f'{getter(v)}() const', f'return {member};')
        if v.kind in ('class', 'list'):
            self.add(f'{type_}&', f'{getter(v)}()', f'return {member};')
        if v.kind == 'class' or v.kind == 'list' and v.element.kind == 'class':
            self.add('void', set_, f'{member} = InOwnUnits(value);', False)
        elif 'readonly' not in v.marks:
            self.add('void', set_, f'm_{v.key} = value;')


def initial(v):
    """The default of a member, where it isn't that of its type."""
    if v.kind in ('length', 'feed') and float(v.default):
        return f' = FromMetric({v.default})'
    if v.kind == 'enum':
        return f'{{{v.type}({v.default})}}'
    if v.kind == 'list' and v.element.kind == 'dir3' and v.default != 'empty':
        return f' = {{{POINT3}({", ".join(v.default.split())})}}'
    if v.kind in ('point2', 'point3', 'dir3'):
        return '{' + ', '.join(f'FromMetric({x})' if v.kind != 'dir3' and float(x) else x
                               for x in v.default.split()) + '}'
    return f' = {v.default}' if v.kind in BY_VALUE else ''


def enum_class(name, texts, indent=''):
    identifiers = [''.join(w[:1].upper() + w[1:] for w in re.split('[ _]+', text)) for _, text in texts]
    rows = ''.join(f'{indent}  {i} = {number},\n' for i, (number, _) in zip(identifiers, texts))
    return f'{indent}enum class {name} : int {{\n{rows}{indent}}};\n'


def declaration(cls, functions):
    body = ''.join(enum_class(name, texts, '  ') for name, texts in cls.enums.items())
    if is_only_enums(cls):
        return f'struct {cls.name} {{\n{body}}};\n'
    body += ''.join(f'  class {short(c)};\n' for c in classes if c.rpartition('::')[0] == cls.name)
    name, base = short(cls.name), cls.base or 'krParamsBase'
    members = ''.join(f'  {f"krNestedParams<{v.type}>" if v.kind == "class" else cpp_type(v)} '
                      f'm_{v.key}{initial(v)};\n' for v in cls.values if not v.source)
    return f'''class KR_EXPORT {cls.name} : public {base} {{
 public:
{body}
  explicit {name}(Units units);
  {name}(const {name}& other);
  {name}({name}&& other) noexcept;
  {name}& operator=(const {name}& other);
  {name}& operator=({name}&& other) noexcept;
  ~{name}() override;

{functions.declared}{''.join(f'  {method}{chr(10)}' for method in cls.methods)}
  static const krtpengine::krParamsTable Table;
  static const krtpengine::krParamsValue Values[];
  const krtpengine::krParamsTable& GetTable() const override;

 {'protected' if any(c.base == cls.name for c in classes.values()) else 'private'}:
{members}}};
'''


def nested_defaults(v):
    """What a class value starts with beside its own defaults."""
    for key, text in (default.split('=') for default in v.default.split()):
        nested = next(other for other in all_values(classes[v.type]) if other.key == key)
        yield f'm_{v.key}->Set{key}({f"{nested.type}({text})" if nested.kind == "enum" else text});'


def definition(cls, functions):
    name = short(cls.name)
    members = [f'{cls.base or "krParamsBase"}(units)']
    body = ' '.join(line for v in cls.values if v.kind == 'class' and not v.source for line in nested_defaults(v))
    for v in cls.values:
        if v.kind == 'class' and not v.source:
            members.append(f'm_{v.key}(units)')
        elif v.kind == 'list' and v.default.isdigit():
            members.append(f'm_{v.key}({v.default}, {v.element.type}(units))')
    return f'''{cls.name}::{name}(Units units) : {', '.join(members)} {{ {body} }}
{cls.name}::{name}(const {name}& other) = default;
{cls.name}::{name}({name}&& other) noexcept = default;
{cls.name}& {cls.name}::operator=(const {name}& other) {{ return *this = {name}(other); }}
{cls.name}& {cls.name}::operator=({name}&& other) noexcept = default;
{cls.name}::~{name}() = default;
const krtpengine::krParamsTable& {cls.name}::GetTable() const {{ return Table; }}
{functions.defined}
'''


def is_only_enums(cls):
    return bool(cls.enums) and not cls.values


# Tables


def view_table(name):
    return f'{short(name)}Table'


class Tables:
    """The tables of one source, and in front of them the texts, lists and records that they refer to."""

    def __init__(self):
        self.enums, self.helpers, self.tables = {}, {}, ''

    def helper(self, name, text):
        self.helpers[name] = text
        return '&' + name

    def enum_texts(self, enum):
        name = 'texts_' + enum.replace('::', '_')
        rows = ''.join(f'    {{{number}, "{text}"}},\n' for number, text in enums[enum])
        self.enums[name] = f'const krEnumText {name}_rows[] = {{\n{rows}}};\n' \
                           f'const krEnumTexts {name}({name}_rows);\n'
        return f'&krtpengine::{name}'

    def describe(self, v, name):
        """The kind of a value and what the kind refers to, as fields of a row."""
        if v.kind == 'enum':
            return f'.kind = K::Enum, .type = {self.enum_texts(v.type)}'
        if v.kind == 'frame':
            return f'.kind = K::Frame, .type = &krtpengine::{view_table("krCoordinateSystem")}'
        if v.kind == 'class' and classes[v.type].view:
            return f'.kind = K::Record, .type = &krtpengine::{view_table(v.type)}'
        if v.kind == 'class':
            return f'.kind = K::Class, .type = &{v.type}::Table'
        if v.kind == 'pointer':
            held = self.describe(v.element, name)
            return '.kind = K::Pointer, .type = ' + self.helper(
                f'held_{name}', f'const krParamsValue held_{name} = {{.key = "", {held}}};\n')
        if v.kind == 'list':
            element = self.describe(v.element, name)
            return '.kind = K::List, .type = ' + self.helper(
                f'list_{name}', f'const krParamsList list_{name} =\n'
                f'    krtpengine::MakeList<{cpp_type(v.element)}>({{.key = "", {element}}});\n')
        if v.kind == 'pair':
            first = self.describe(type(v)('enum', v.type), name)
            return '.kind = K::Record, .type = ' + self.helper(f'pair_{name}', f'''using type_{name} = {cpp_type(v)};
const krParamsValue rows_{name}[] = {{
    {{.key = "First", {first}, .offset = offsetof(type_{name}, first)}},
    {{.key = "Second", {self.describe(v.element, name)}, .offset = offsetof(type_{name}, second)}},
}};
const krParamsTable pair_{name} = {{"Pair", rows_{name}}};
''')
        return f'.kind = K::{KINDS[v.kind][1]}'

    def add(self, cls):
        rows = ''.join(f'    {{{", ".join(self.row(cls, v))}}},\n' for v in all_values(cls))
        if cls.view:
            name = view_table(cls.name)
            self.tables += f'const krParamsValue {name}_rows[] = {{\n{rows}}};\n' \
                           f'const krParamsTable krtpengine::{name} = {{"{short(cls.name)}", {name}_rows}};\n\n'
        else:
            self.tables += f'const krParamsValue {cls.name}::Values[] = {{\n{rows}}};\n' \
                           f'const krParamsTable {cls.name}::Table = {{"{short(cls.name)}", {{Values, ' \
                           f'{len(all_values(cls))}}}}};\n\n'

    def row(self, cls, v):
        word, name = source(v)
        yield f'.key = "{v.key}"'
        yield self.describe(v, f'{cls.name}_{v.key}'.replace('::', '_'))
        if v.kind == 'pointer' and not cls.view:
            yield f'.read = READ({cls.name}, m_{v.key})'
        elif cls.view or word in ('function', 'constant', 'count'):
            yield f'.read = READ({cls.name}, {getter(v)}{"" if "(" in getter(v) else "()"})'
        else:
            yield f'.offset = offsetof({cls.name}, m_{(name if word in AXIS_PARTS else word) or v.key})'
        if word in AXIS_PARTS:
            yield f'.nested = {value_in("krAxisDefinition", AXIS_PARTS[word][0])}'
        elif word and word not in ('function', 'constant', 'count'):
            holder = next(other for other in all_values(cls) if other.key == word)
            yield f'.nested = {value_in(holder.type, v.key)}'
        for mark in v.marks.items():
            if mark in DUMP_FORMS:
                yield f'.dumpForm = krtpengine::krDumpForm::{DUMP_FORMS[mark]}'
            elif mark[0] == 'dump':
                yield f'.dumped = {value_in(v.type, mark[1])}'
        if v.remark.startswith('unused'):
            yield '.isUnused = true'


def value_in(cls, key):
    return f'&{cls}::Values[{[v.key for v in all_values(classes[cls])].index(key)}]'


# Files


def parts(v):
    """A value's kind with those of its elements."""
    return [v] + (parts(v.element) if v.element else [])


def functions_of(cls):
    functions = Functions(cls)
    for v in cls.values:
        functions.add_value(v)
    return functions


def make_header(group):
    """The header of a class and of those nested in it."""
    own = header_of(group[0].name)
    includes = {header_of(group[0].base) if group[0].base else f'{FOLDER}/krparamsbase.h'}
    forwards = {group[0].name} if '::' in group[0].name else set()
    for v in (part for cls in group for value in cls.values for part in parts(value)):
        if v.kind in ('enum', 'pair'):
            includes.add(header_of(v.type))
        elif v.kind == 'class' and header_of(v.type) != own:
            forwards.add(v.type)
        elif v.kind in KINDS:
            includes.add(KINDS[v.kind][2])
    return f'''{NOTE}#pragma once

{include_lines(includes - {'', own})}
{''.join(forward_declaration(name) for name in sorted(forwards))}
{''.join(declaration(cls, functions_of(cls)) for cls in group)}'''


def forward_declaration(name):
    scope, _, name = name.rpartition('::')
    return f'namespace {scope} {{\nclass {name};\n}}\n' if scope else f'class {name};\n'


def include_lines(headers):
    return ''.join(f'#include "{header}"\n' for header in sorted(headers))


SOURCE_TOP = f'''#include "{FOLDER}/krparamstable.h"

// The tables say where in an object its values lie. All classes here have one base, which is not virtual.
#pragma GCC diagnostic ignored "-Winvalid-offsetof"

using krtpengine::krEnumText;
using krtpengine::krEnumTexts;
using krtpengine::krParamsList;
using krtpengine::krParamsTable;
using krtpengine::krParamsValue;
using K = krtpengine::krValueKind;

#define READ(Class, member)                                                    \\
  [](const void* object, krtpengine::krValueBuffer& buffer) -> const void* {{  \\
    return buffer.Keep(static_cast<const Class*>(object)->member);             \\
  }}

namespace krtpengine {{
%s}}

'''


def make_source(group, told):
    """The texts of an enum stand in the first source that needs them; they are added to those told."""
    tables, functions, includes = Tables(), '', set()
    for cls in group:
        held = [part.type for v in all_values(cls) for part in parts(v) if part.kind == 'class']
        includes |= {classes[name].view or header_of(name) for name in [cls.name] + held}
        functions += '' if cls.view else definition(cls, functions_of(cls))
        tables.add(cls)
    declared = ''.join(f'extern const krParamsTable {view_table(c.name)};\n' for c in classes.values() if c.view)
    declared += ''.join(f'extern const krEnumTexts {name};\n' for name in tables.enums)
    texts = ''.join(text for name, text in tables.enums.items() if name not in told)
    told.update(tables.enums)
    return NOTE + include_lines(includes) + SOURCE_TOP % declared + functions + \
        f'namespace krtpengine {{\n{texts}}}  // namespace krtpengine\n\n' + \
        'namespace {\n' + ''.join(tables.helpers.values()) + '}  // namespace\n\n' + tables.tables


def make_files():
    headers = {}
    for cls in classes.values():
        if not cls.view:
            headers.setdefault(header_of(cls.name), []).append(cls)
    files = {path: make_header(group) for path, group in headers.items()}
    shared = {name: texts for name, texts in enums.items() if '::' not in name}
    files[header_of('')] = NOTE + '#pragma once\n\n' + '\n'.join(enum_class(*enum) for enum in shared.items())
    with_values = [cls for cls in classes.values() if not is_only_enums(cls)]
    total, done, groups = sum(len(all_values(cls)) for cls in with_values), 0, [[] for _ in range(SOURCES)]
    for cls in with_values:
        groups[done * SOURCES // total].append(cls)
        done += len(all_values(cls))
    told = set()
    return files | {f'{FOLDER}/parameters{i}.cpp': make_source(group, told) for i, group in enumerate(groups, 1)}


def main(schema, root):
    """Writes only what changed, so that nothing else is compiled again."""
    for target, found in zip((classes, enums), parse(schema)):
        target.update(found)
    files = make_files()
    folder = Path(root, FOLDER)
    folder.mkdir(parents=True, exist_ok=True)
    for path in set(folder.iterdir()) - {Path(root, name) for name in files}:
        path.unlink()
    for name, text in files.items():
        path = Path(root, name)
        if not path.exists() or path.read_text() != text:
            path.write_text(text)


if __name__ == '__main__':
    main(*sys.argv[1:])
