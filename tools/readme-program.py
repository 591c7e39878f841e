"""Prints the README's C++ blocks as one program, for hosts that try what it says.

usage: readme-program.py README.md
"""
import re
import sys
from pathlib import Path

lines = '\n'.join(re.findall(r'```cpp\n(.*?)```', Path(sys.argv[1]).read_text(), re.S)).splitlines()
includes = [line for line in lines if line.startswith('#include')]
print('#include <iostream>', *includes, 'int main() {', *(line for line in lines if line not in includes), '}',
      sep='\n')
