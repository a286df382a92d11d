"""Reads what a model depends on and which parameters it has, without running it."""

import ast
import collections
import functools
import importlib.machinery
import math
import operator
import os
import re
import sys
import types

from qiv_protocol import ReportedError

SOURCE_FOLDERS = ("", "src")
"""Where modules are looked for, beside the model's own folder."""

_SCHEMA_DIALECT = "https://json-structure.org/meta/extended/v0/#"
_NAME_END = re.compile(r"[^/*?{}]*\.(\w+)$")
_TYPES = {bool: "boolean", int: "integer", float: "number", str: "string"}
_OPERATIONS = {
    ast.Add: operator.add,
    ast.Sub: operator.sub,
    ast.Mult: operator.mul,
    ast.Div: operator.truediv,
    ast.UAdd: operator.pos,
    ast.USub: operator.neg,
}
_LARGEST = 2**53
"""A few lines that multiply whole numbers without a limit could fill the memory."""


def analyze(workspace, entry_path, observed, schema_id):
    """Answers the files of the project that the model is made from, those it looked for in vain, and its parameters."""
    sources = _Sources(workspace, entry_path)
    tree = sources.follow(entry_path)
    sources.find_unnamed()
    for path in observed:
        sources.note(path)
    return {
        "resolved": sorted(sources.resolved),
        "unresolved": sorted(sources.unresolved - sources.resolved),
        "declaration": _declaration_of(tree, entry_path, schema_id),
    }


class _Sources:
    def __init__(self, workspace, entry_path):
        self.resolved = set()
        self.unresolved = set()
        self._workspace = workspace
        self._folder = os.path.dirname(entry_path)
        self._roots = list(dict.fromkeys([self._folder, *SOURCE_FOLDERS]))
        self._imported_kinds = set()
        self._named_kinds = set()

    def follow(self, path):
        self.resolved.add(path)
        tree = parse_source(self._workspace, path)
        for node in ast.walk(tree):
            if isinstance(node, ast.Import):
                for name in node.names:
                    self._find_module(name.name, self._roots)
            elif isinstance(node, ast.ImportFrom):
                self._find_origin(node, path)
            elif isinstance(node, ast.Constant) and isinstance(node.value, str):
                self._find_file(node.value, path)
            elif isinstance(node, ast.Call):
                function = getattr(node.func, "id", None) or getattr(node.func, "attr", "")
                if function.startswith("import_"):
                    self._imported_kinds.add(function.removeprefix("import_"))
        return tree

    def find_unnamed(self):
        """Where a model imports files of a kind that no text names, such as "step", their names may be anywhere."""
        for kind in self._imported_kinds - self._named_kinds:
            self.resolved.update(self._files_by_kind[kind])

    def note(self, path):
        if os.path.isdir(os.path.join(self._workspace, path)):
            return self._note_files_in(path)
        found = os.path.isfile(os.path.join(self._workspace, path))
        (self.resolved if found else self.unresolved).add(path)

    def _note_files_in(self, folder):
        """A model that lists a folder is made of all that lies there."""
        try:
            entries = list(os.scandir(os.path.join(self._workspace, folder)))
        except OSError:
            return
        self.resolved.update(os.path.normpath(os.path.join(folder, entry.name)) for entry in entries if entry.is_file())

    def _find_origin(self, node, path):
        roots = self._roots
        if node.level > 0:
            folder = os.path.dirname(path)
            for _ in range(node.level - 1):
                folder = os.path.dirname(folder)
            roots = [folder]
        origin = node.module or ""
        if origin:
            self._find_module(origin, roots)
        for name in node.names:  # each may be a module too
            self._find_module(f"{origin}.{name.name}".lstrip("."), roots, is_sure=False)

    def _find_module(self, name, roots, is_sure=True):
        parts = name.split(".")
        for root in roots:
            base = os.path.join(root, *parts)
            for depth in range(1, len(parts)):
                self._take(os.path.join(root, *parts[:depth], "__init__.py"))
            if self._take(f"{base}.py") or self._take(os.path.join(base, "__init__.py")):
                return
        if not is_sure or _is_installed(parts[0]):
            return
        for root in roots:
            base = os.path.join(root, *parts)
            self.unresolved.update([f"{base}.py", os.path.join(base, "__init__.py")])

    def _take(self, path):
        if path in self.resolved:
            return True
        if not os.path.isfile(os.path.join(self._workspace, path)):
            return False
        self.follow(path)
        return True

    @functools.cached_property
    def _files_by_kind(self):
        """By their lower-case extensions, and without the scripts, which are known from the imports."""
        found = collections.defaultdict(list)
        for folder, _, names in os.walk(self._workspace):
            for name in names:
                kind = os.path.splitext(name)[1][1:].lower()
                if kind != "py":
                    found[kind].append(os.path.relpath(os.path.join(folder, name), self._workspace))
        return found

    def _find_file(self, text, script):
        """Libraries open files by themselves, which nobody sees: texts that name one count as dependencies.

        They are meant from where the model runs, or from the script that has them. A text may also be the end of a name
        that the model puts together, as in f"{part}.step": then all files count whose names end so.
        """
        if not 0 < len(text) < 256 or "\0" in text or "\n" in text:
            return
        if end := _NAME_END.search(text):
            kind = end[1].lower()
            self._named_kinds.add(kind)
            self.resolved.update(path for path in self._files_by_kind[kind] if path.endswith(end[0]))
        if os.path.isabs(text):
            return
        for folder in {self._folder, os.path.dirname(script)}:
            path = os.path.normpath(os.path.join(folder, text))
            if not path.startswith("..") and os.path.isfile(os.path.join(self._workspace, path)):
                self.resolved.add(path)


def _is_installed(name):
    if name in sys.stdlib_module_names:
        return True
    try:
        return importlib.machinery.PathFinder.find_spec(name, sys.path) is not None
    except (ImportError, ValueError):
        return False


def parse_source(workspace, path):
    with open(os.path.join(workspace, path), "rb") as file:
        source = file.read()
    try:
        return ast.parse(source, path)
    except (SyntaxError, ValueError) as error:
        line = getattr(error, "lineno", None) or 1
        column = getattr(error, "offset", None) or 1
        message = getattr(error, "msg", None) or str(error)
        raise ReportedError([_issue(message, "syntax", path, line, column)]) from error


def has_main(tree):
    """A main() that returns nothing, or that needs values, belongs to a script which calls it by itself."""
    for node in statements_of(tree.body):
        if isinstance(node, ast.FunctionDef) and node.name == "main":
            if any(default is None for _, default in _arguments_of(node)) and _calls_main(tree):
                return False
            return any(_returns_something(each) for each in statements_of(node.body))
        if isinstance(node, ast.ImportFrom) and any((each.asname or each.name) == "main" for each in node.names):
            return True
        if isinstance(node, ast.Assign) and any(getattr(target, "id", None) == "main" for target in node.targets):
            return True
    return False


def _calls_main(tree):
    calls = (node for node in ast.walk(tree) if isinstance(node, ast.Call))
    return any(isinstance(call.func, ast.Name) and call.func.id == "main" for call in calls)


def _returns_something(node):
    """Programs return their exit code from main()."""
    if not isinstance(node, ast.Return) or node.value is None:
        return False
    return not (isinstance(node.value, ast.Constant) and node.value.value in (None, 0, 1))


def statements_of(body):
    """Lists the statements of a block and of those within it, but not those of functions and classes within it."""
    for node in body:
        yield node
        if isinstance(node, (ast.FunctionDef, ast.AsyncFunctionDef, ast.ClassDef)):
            continue
        for part in ("body", "orelse", "finalbody"):
            yield from statements_of(getattr(node, part, ()))
        for branch in (*getattr(node, "handlers", ()), *getattr(node, "cases", ())):
            yield from statements_of(branch.body)


def _declaration_of(tree, entry_path, schema_id):
    main = next(
        (node for node in tree.body if isinstance(node, ast.FunctionDef) and node.name == "main"), None
    )
    properties = {}
    defaults = {}
    known = _names_before(main, tree) if main else {}
    for argument, default in _arguments_of(main) if main and has_main(tree) else ():
        place = (entry_path, argument.lineno, argument.col_offset + 1)
        if default is None:
            message = f"The parameter '{argument.arg}' of main() needs a default value."
            raise ReportedError([_issue(message, "validation", *place)])
        value = _value_of(default, known)
        if type(value) not in _TYPES or (isinstance(value, float) and not math.isfinite(value)):
            continue  # the model computes it
        if isinstance(value, float) and math.isclose(value, short := float(f"{value:.12g}"), rel_tol=1e-14):
            value = short  # 0.1 * 3 is 0.30000000000000004
        choices = _choices_of(argument.annotation)
        kind = "number" if type(value) is int and _takes_fractions(argument.annotation) else _TYPES[type(value)]
        properties[argument.arg] = {"type": kind, "default": value, **({"enum": choices} if choices else {})}
        defaults[argument.arg] = value
    schema = {
        "$schema": _SCHEMA_DIALECT,
        "$id": schema_id,
        "$uses": ["JSONSchemaUnits"],
        "name": "Parameters",
        "type": "object",
        "properties": properties,
        "required": sorted(properties),
        "additionalProperties": False,
    }
    return {"schema": schema, "defaults": defaults, "bindings": {}}


def _arguments_of(main):
    arguments = main.args.posonlyargs + main.args.args
    missing = [None] * (len(arguments) - len(main.args.defaults))
    return [
        *zip(arguments, [*missing, *main.args.defaults]),
        *zip(main.args.kwonlyargs, main.args.kw_defaults),
    ]


def _names_before(main, tree):
    """Tells what names stand for where main() is defined, as far as that is sure without running the model.

    What is read here replaces the model's own value, so names that something else may have set are left out.
    """
    known = {}
    if any(isinstance(node, ast.Global) for node in ast.walk(tree)):
        return known  # a function may set them anew
    for node in tree.body[: tree.body.index(main)]:
        given = _names_given_by(node, known)
        names = _names_set_in(node)
        if "*" in names and not given:  # a module of the project may have any name
            known.clear()
        for name in names:
            known.pop(name, None)
        known.update(given)
    return known


def _names_given_by(node, known):
    if isinstance(node, (ast.Assign, ast.AnnAssign)):
        targets = node.targets if isinstance(node, ast.Assign) else [node.target]
        return {target.id: _value_of(node.value, known) for target in targets if isinstance(target, ast.Name)}
    # Models get the modules that the worker has loaded, whichever files the project has. The library's units are there.
    if isinstance(node, ast.Import):
        return {name.asname or name.name: sys.modules.get(name.name) for name in node.names}
    if isinstance(node, ast.ImportFrom) and node.level == 0 and node.module in sys.modules:
        content = vars(sys.modules[node.module])
        if node.names[0].name == "*":
            return {name: content.get(name) for name in content.get("__all__", content) if name[0] != "_"}
        return {name.asname or name.name: content.get(name.name) for name in node.names}
    return {}


def _names_set_in(node):
    if isinstance(node, (ast.FunctionDef, ast.AsyncFunctionDef, ast.ClassDef)):
        return {node.name}
    setting = [each for each in ast.walk(node) if not isinstance(getattr(each, "ctx", None), ast.Load)]
    return {getattr(each, field, None) for each in setting for field in ("id", "name", "asname", "rest")}


def _value_of(node, known):
    """Reads a plain value, or calculates one from plain numbers. Gives None for any other."""
    if isinstance(node, ast.Constant):
        return node.value
    if isinstance(node, ast.Name):
        return known.get(node.id)
    if isinstance(node, ast.Attribute):
        owner = _value_of(node.value, known)
        return vars(owner).get(node.attr) if isinstance(owner, types.ModuleType) else None
    operation = _OPERATIONS.get(type(getattr(node, "op", None)))
    if operation is None:
        return None
    try:
        operands = [node.operand] if isinstance(node, ast.UnaryOp) else [node.left, node.right]
        numbers = [_value_of(operand, known) for operand in operands]
        are_plain = all(type(number) in (int, float) for number in numbers)
        if are_plain and abs(result := operation(*numbers)) < _LARGEST:
            return result
    except (ArithmeticError, RecursionError):
        pass  # the model tells it, or gets further
    return None


def _takes_fractions(annotation):
    """Whoever writes `width=60` doesn't mean that it can't be 62.5, as `width: int = 60` does."""
    return annotation is None or any(getattr(node, "id", None) == "float" for node in ast.walk(annotation))


def _choices_of(annotation):
    """Reads the values of `Literal["a", "b"]`."""
    if not isinstance(annotation, ast.Subscript) or getattr(annotation.value, "id", None) != "Literal":
        return None
    try:
        choices = ast.literal_eval(annotation.slice)
    except ValueError:
        return None
    return list(choices) if isinstance(choices, tuple) else [choices]


def _issue(message, kind, path, line, column):
    return {
        "message": message,
        "code": kind.upper(),
        "type": kind,
        "severity": "error",
        "location": {"fileName": path, "startLineNumber": line, "startColumn": column},
    }
