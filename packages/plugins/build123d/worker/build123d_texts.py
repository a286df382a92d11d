"""Turns Hebrew and Arabic texts, and joins the latter: OpenCascade draws letters one by one from the left, as typed."""

import re
import sys
import unicodedata

import build123d
from fontTools.unicodedata import mirrored
from OCP.NCollection import NCollection_String
from OCP.ShapeUpgrade import ShapeUpgrade_UnifySameDomain
from OCP.StdPrs import StdPrs_BRepTextBuilder

_KINDS = {"L": "L", "": "L", "R": "R", "AL": "A", "EN": "E", "AN": "N", "ES": "-", "CS": ",", "ET": "%", "NSM": "M"}
"""A letter for each kind that the rules of Unicode for mixed lines (UAX #9) tell apart. Others are neutral: "O"."""

_MARKS = "[\u0610-\u061a\u064b-\u065f\u0670\u06d6-\u06ed]*"
"""Those of Arabic letters, which join without them."""

_UNSEEN = ("BN", "LRE", "RLE", "LRO", "RLO", "PDF", "LRI", "RLI", "FSI", "PDI")
_MARKS_OF_DIRECTION = re.compile("[\u061c\u200e\u200f]")


def turn_texts():
    draw = StdPrs_BRepTextBuilder.Perform

    def turn_and_draw(self, font, text, *others):
        if not isinstance(text, NCollection_String) or "bidi" in sys.modules:  # by which models turn texts themselves
            return draw(self, font, text, *others)
        typed = text.ToCString()
        joined = _join(typed, font.FTFont().HasSymbol)
        turned = "\n".join(map(_turn, joined.split("\n")))
        letters = draw(self, font, NCollection_String(turned), *others)
        return letters if joined == typed else _fuse(letters)

    StdPrs_BRepTextBuilder.Perform = turn_and_draw


def _fuse(letters):
    """Joined letters overlap a little, and solids made of them by themselves can't always be fused."""
    first, *others = build123d.Compound(letters).faces()
    if not others:
        return letters
    with build123d.SkipClean():  # which fails at edges of some letters
        pieces = first.fuse(*others)
    merging = ShapeUpgrade_UnifySameDomain(pieces.wrapped, False, True, False)  # the faces, and not the edges
    merging.Build()
    return build123d.Compound(build123d.Compound(merging.Shape()).faces()).wrapped


def _join(text, has):
    """Writes Arabic letters in the forms that they have within their words, if the font has these."""
    letters = re.findall(f"(?:ل{_MARKS}[آأإا]|.){_MARKS}", text, re.DOTALL)
    forms = [_FORMS.get(re.sub(_MARKS, "", letter), ()) for letter in letters]
    joined = []
    for letter, before, own, after in zip(letters, [(), *forms], forms, [*forms[1:], ()]):
        is_after = len(own) > 1 and len(before) == 4
        is_before = len(own) == 4 and len(after) > 1
        form = own[is_after + 2 * is_before] if own else None
        joined.append(form + "".join(re.findall(_MARKS, letter)) if form and has(form) else letter)
    return "".join(joined)


def _find_forms():
    """Arabic letters have up to four: by themselves, at the end of a word, at its beginning and within it."""
    forms = {joiner: [joiner] * 4 for joiner in "\u0640\u200d"}
    for form in map(chr, (*range(0xFE80, 0xFEFD), *range(0xFB50, 0xFC00))):
        forms.setdefault(unicodedata.normalize("NFKC", form), []).append(form)
    return forms


_FORMS = _find_forms()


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
