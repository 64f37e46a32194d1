// Loaded by every program that tests start: few live long enough to gain from code that is made faster.
require('node:v8').setFlagsFromString('--interrupt-budget=1000000');
