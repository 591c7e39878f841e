// A machine stands in a job as the files of its definition.
#pragma once

class krBinInput;
class krBinOutput;
struct krShapeDepotInt;

// Whether there is one, and the files. Raises "Cannot write machine definition" without a place for them.
void CodeMachineDefinition(krBinOutput& file, const krShapeDepotInt& job);
// A job keeps its machine when the file has none. Names of files that aren't plain raise "Cannot read machine
// definition"; nothing is written to, or taken from, another folder than the one that the files go through.
void CodeMachineDefinition(krBinInput& file, krShapeDepotInt& job);
