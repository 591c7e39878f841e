"""Prints the C++ blocks of README.md and HOSTS.md as one program, for a host that tries what they say, or their blocks
of another language as they are.

usage: readme-program.py [xml]
"""
import re
import sys
from pathlib import Path

language = sys.argv[1] if len(sys.argv) > 1 else 'cpp'
root = Path(__file__).parent.parent
pages = [(root / name).read_text() for name in ('README.md', 'HOSTS.md')]
text = '\n'.join(re.findall(rf'```{language}\n(.*?)```', '\n'.join(pages), re.S))
if language == 'cpp':
    lines = text.splitlines()
    includes = [line for line in lines if line.startswith('#include')]
    text = '\n'.join(['#include <iostream>', *includes, 'int main() {',
                      *(line for line in lines if line not in includes), '}'])
print(text)
