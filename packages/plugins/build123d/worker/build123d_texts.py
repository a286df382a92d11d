"""Turns Hebrew and Arabic texts: OpenCascade draws letters one by one from the left, in the order of the text.

It doesn't join those of Arabic either. Joined letters just touch, and solids made of them often can't be fused.
"""

import re
import sys
import unicodedata

from fontTools.unicodedata import mirrored
from OCP.NCollection import NCollection_String
from OCP.StdPrs import StdPrs_BRepTextBuilder

_KINDS = {"L": "L", "": "L", "R": "R", "AL": "A", "EN": "E", "AN": "N", "ES": "-", "CS": ",", "ET": "%", "NSM": "M"}
"""A letter for each kind that the rules of Unicode for mixed lines (UAX #9) tell apart. Others are neutral: "O"."""

_UNSEEN = ("BN", "LRE", "RLE", "LRO", "RLO", "PDF", "LRI", "RLI", "FSI", "PDI")
_MARKS_OF_DIRECTION = re.compile("[\u061c\u200e\u200f]")


def turn_texts():
    draw = StdPrs_BRepTextBuilder.Perform

    def turn_and_draw(self, font, text, *others):
        if isinstance(text, NCollection_String) and "bidi" not in sys.modules:  # by which models turn texts themselves
            text = NCollection_String("\n".join(map(_turn, text.ToCString().split("\n"))))
        return draw(self, font, text, *others)

    StdPrs_BRepTextBuilder.Perform = turn_and_draw


def _turn(line):
    """The letters of a line from left to right."""
    if not any(unicodedata.bidirectional(letter) in ("R", "AL") for letter in line):
        return line
    line = "".join(letter for letter in line if unicodedata.bidirectional(letter) not in _UNSEEN)
    letters = []
    for letter, level in zip(line, _levels_of(line)):
        if letters and unicodedata.category(letter).startswith("M"):
            letters[-1] = (letters[-1][0] + letter, letters[-1][1])  # a mark is drawn after its letter
        else:
            letters.append((chr(mirrored(ord(letter)) or ord(letter)) if level == 1 else letter, level))
    for least in (2, 1):
        letters = _turn_runs(letters, least)
    return _MARKS_OF_DIRECTION.sub("", "".join(letter for letter, _ in letters))


def _turn_runs(letters, least):
    turned, run = [], []
    for each in letters:
        if each[1] >= least:
            run.insert(0, each)
        else:
            turned += [*run, each]
            run = []
    return turned + run


def _levels_of(line):
    """0 for what runs from the left, 1 for what runs from the right, and 2 for what runs from the left within that."""
    kinds = "".join(_KINDS.get(unicodedata.bidirectional(letter), "O") for letter in line)
    own = "L" if re.search("[LRA]", kinds)[0] == "L" else "R"
    kinds = f"{own}{kinds}{own}"
    for pattern, change in (
        ("(.)M+", lambda found: found[1] * len(found[0])),
        ("A[^LR]*", lambda found: found[0].replace("E", "N").replace("A", "R")),
        ("(?<=E)[-,](?=E)", "E"),
        ("(?<=N),(?=N)", "N"),
        ("%+(?=E)|(?<=E)%+", lambda found: "E" * len(found[0])),
        ("[-,%]", "O"),
        ("L[^R]*", lambda found: found[0].replace("E", "L")),
    ):
        kinds = re.sub(pattern, change, kinds)
    kinds = _direct_brackets(f" {line} ", kinds, own)
    kinds = re.sub("(?<=([LREN]))O+(?=([LREN]))", lambda found: _between(*found.groups(), own) * len(found[0]), kinds)
    return [0 if kind == own == "L" else 1 if kind == "R" else 2 for kind in kinds[1:-1]]


def _between(before, after, own):
    sides = {"L" if side == "L" else "R" for side in (before, after)}
    return sides.pop() if len(sides) == 1 else own


def _direct_brackets(line, kinds, own):
    """Both brackets of a pair run as what they hold does."""
    kinds = list(kinds)
    for pair in re.finditer(r"\([^()]*\)|\[[^][]*\]|{[^{}]*}", line):
        start, end = pair.start(), pair.end() - 1
        inside = {_between(kind, kind, own) for kind in kinds[start + 1 : end] if kind != "O"}
        if inside:
            before = next(kind for kind in reversed(kinds[:start]) if kind != "O")
            kinds[start] = kinds[end] = own if own in inside else _between(before, before, own)
    return "".join(kinds)
