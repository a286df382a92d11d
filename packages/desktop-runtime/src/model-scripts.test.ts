import { expect, test } from 'vitest';
import { runsAsModel } from './model-scripts.ts';

test.each([
  ['from build123d import *\nfrom ocp_vscode import show\nshow(Box(1, 2, 3))', true],
  ['import os, build123d as bd\r\n\r\nlid = bd.Box(1, 2, 3)\r\n', true],
  ['from build123d import *\nwith BuildPart() as lid:\n    Box(1, 2, 3)', true],
  [
    'from build123d import *\ndef lid():\n    show(Box(1, 2, 3))\nif __name__ == "__main__":\n    lid()',
    true,
  ],
  [
    `"""Screws.
They are made by screw(4).
"""
from build123d import (
    Box,
)
try:
    import numpy
except ImportError:
    numpy = None

PITCH: float = 0.7
SIZES = [
    3,
]

@cache
def screw(
    size,
) -> Part:
    return Box(size, 1, 1)
`,
    false,
  ],
  ['print(sum([1, 2]))', false],
])('%s runs as a model: %s', (script, isModel) => {
  expect(runsAsModel(script)).toBe(isModel);
});
