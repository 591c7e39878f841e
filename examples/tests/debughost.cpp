/*
 * Includes the job header; the program does nothing and returns 0.
 */
#include "shapedepot/krshapedepot.h"

int main() {}
