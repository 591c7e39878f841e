"""Prints the README's C++ blocks as one program, for hosts that try what it says, or its blocks of another language
as they are.

usage: readme-program.py README.md [xml]
"""
import re
import sys
from pathlib import Path

language = sys.argv[2] if len(sys.argv) > 2 else 'cpp'
text = '\n'.join(re.findall(rf'```{language}\n(.*?)```', Path(sys.argv[1]).read_text(), re.S))
if language == 'cpp':
    lines = text.splitlines()
    includes = [line for line in lines if line.startswith('#include')]
    text = '\n'.join(['#include <iostream>', *includes, 'int main() {',
                      *(line for line in lines if line not in includes), '}'])
print(text)
