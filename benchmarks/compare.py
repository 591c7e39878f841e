#!/usr/bin/env python3
"""Compares two builds of a benchmark, one from each of two states of the library.

compare.py BEFORE AFTER [--filter REGEX] [--repeat N]

Both run in turn, benchmark by benchmark, since machines get faster and slower with what else they do. Prints
the least processor time of each, and the ratio.
"""
import argparse
import json
import subprocess


def run(program, *options):
    return subprocess.run([program, *options], check=True, stdout=subprocess.PIPE, text=True).stdout


def measure(program, name):
    result = json.loads(run(program, f"--benchmark_filter=^{name}$", "--benchmark_format=json"))
    return result["benchmarks"][0]


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawTextHelpFormatter)
    parser.add_argument("programs", nargs=2, metavar=("BEFORE", "AFTER"))
    parser.add_argument("--filter", default=".")
    parser.add_argument("--repeat", type=int, default=1)
    arguments = parser.parse_args()
    names = run(arguments.programs[1], "--benchmark_list_tests", f"--benchmark_filter={arguments.filter}")
    for name in names.split():
        least = [float("inf")] * 2
        for _ in range(arguments.repeat):
            for i, program in enumerate(arguments.programs):
                result = measure(program, name)
                least[i] = min(least[i], result["cpu_time"])
        before, after = least
        unit = result["time_unit"]
        print(f"{name:50} {before:10.3f} {after:10.3f} {unit:3} {after / before:6.2f}", flush=True)


if __name__ == "__main__":
    main()
