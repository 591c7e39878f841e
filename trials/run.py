#!/usr/bin/env python3
"""Runs random jobs, prints those that miss the goals, and how many are fine.

run.py FIRST-LAST [--hard] [--cad] [--axial] [--closed] [--uneven] [--flat] [--stock] [--limited] [--short]
       [--fine] [--wrapped] [--roughed] [--unextended] [--rest] [--barrel] [--conical] [--real] [--shaft] [--bored]
       [--whole] [--handle] [--size FACTOR] [--jobs N] [--timeout SECONDS] PROGRAM [PROGRAM]

They are impellers; with --shaft they are shafts for rotary machining and turn-milling, which may be --bored, have
--whole measures or be a --handle with leaning walls all over, and heed no other option but --size: all lengths of
job and mill are so many times as long, and all figures still count as if they weren't. Jobs are stopped after so many
seconds of processor time. Of two programs, built from two states of the library, it prints the jobs in which they
differ.
"""
import argparse
import concurrent.futures
import os
import re
import signal
import subprocess

OPTIONS = ("hard", "cad", "axial", "closed", "uneven", "flat", "stock", "limited", "short", "fine", "wrapped",
           "roughed", "unextended", "rest", "barrel", "conical", "real", "shaft", "bored", "whole",
           "handle")
# The largest value that is no fault: depths in tolerances, rapid and other moves in stock in mm, degrees in a
# millimetre and beyond the axis' limit, per cent of the straight cuts, and of what was asked for. Warnings that
# blades don't come down to the hub, and mm on which rapid moves touch the wheel. On a metre of cuts corners of over
# 70 degrees, and how often they turn back: sound paths have up to 90 and 8. Of shafts with whole measures what stays
# on floors, in mm: along the shaft (keyways, and flutes with rounded floors), round it (grooves as wide as the mill,
# hollow ones with its corners, and wider recesses) and on shoulders, and how many layers too many there are.
GOALS = {"cut": 1.5, "link": 1.5, "shank": 1.5, "holder": 1.5, "clamp": 1.5,
         "rapid": 0.1, "stock": 0.5, "turn": 10, "tilt": 0.1, "lean": 5, "uncut": 0.5, "footless": 0, "slide": 1,
         "corners": 100, "back": 10,
         "keyway": 0, "flute": 0, "groove": 0, "hollow": 0, "recess": 0, "shoulder": 0, "layers": 0}


def get_faults(line):
    values = dict(re.findall(r"(\w+)=(\S+)", line))
    if "time" not in values:
        return ["failed"]
    told = ["stock"] if values["hits"] != "0" else []
    if values["warnings"] != "0":
        told += ["uncut", "tilt"]
    return [f"{name}={values[name]}" for name, goal in GOALS.items()
            if float(values.get(name, 0)) > goal and name not in told]


def run(arguments, program, seed):
    # On a busy machine jobs take several times as long by the clock.
    command = ["sh", "-c", 'ulimit -St "$0"; exec "$@"', str(arguments.timeout), program, str(seed)]
    command += [f"--{name}" for name in OPTIONS if getattr(arguments, name)] + ["--size", str(arguments.size)]
    # Each on one thread, and without what earlier runs have stored.
    environment = dict(os.environ, KR_USE_ENVIRONMENT_VARS="1", KR_tpengine_Caching_Enabled="0",
                       KR_tpengine_OpenmpParams_ThreadCount="1", OMP_NUM_THREADS="1")
    try:
        result = subprocess.run(command, capture_output=True, text=True, timeout=20 * arguments.timeout,
                                env=environment)
        if result.returncode == -signal.SIGXCPU:
            return f"{seed} takes over {arguments.timeout} s"
        return (result.stdout.splitlines() or [str(seed)])[0] + f" {result.stderr[-200:]}".rstrip()
    except subprocess.TimeoutExpired:
        return f"{seed} hangs"


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawTextHelpFormatter)
    parser.add_argument("seeds")
    parser.add_argument("programs", nargs="+")
    for name in OPTIONS:
        parser.add_argument(f"--{name}", action="store_true")
    parser.add_argument("--size", type=float, default=1)
    parser.add_argument("--jobs", type=int, default=os.cpu_count())
    parser.add_argument("--timeout", type=int, default=300)
    arguments = parser.parse_args()
    first, _, last = arguments.seeds.partition("-")
    seeds = range(int(first), int(last or first) + 1)
    with concurrent.futures.ThreadPoolExecutor(arguments.jobs) as pool:
        runs = [[pool.submit(run, arguments, program, seed) for program in arguments.programs] for seed in seeds]
        fine = 0
        for programs in runs:
            lines = [future.result() for future in programs]
            figures = {re.sub(r" time=\S+", "", line) for line in lines}
            fine += not any(get_faults(line) for line in lines)
            if len(lines) > 1 and len(figures) == 1:
                continue
            for line in lines:
                faults = get_faults(line)
                if faults or len(lines) > 1:
                    print(" ".join(faults) or "-", "|", line, flush=True)
    print(f"{fine} of {len(runs)} jobs are fine")


if __name__ == "__main__":
    main()
