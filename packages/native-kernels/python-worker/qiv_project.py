"""Runs a model of the project, as Python runs a script, in a copy of the project that it may change."""

import ast
import functools
import glob
import inspect
import itertools
import json
import os
import random
import re
import shutil
import sys
import threading
import time
import traceback
import types
from dataclasses import dataclass, field
from importlib.machinery import PathFinder

from qiv_analysis import SOURCE_FOLDERS, has_main, parse_source, statements_of
from qiv_protocol import tell

_MODEL_NAME = "__qiv_model__"
_FOREIGN_LETTER = re.compile(r"[\\\x00-\x1f\x7f]")
"""No file of a project has one in its path, but models name fonts of Windows."""
_NOTHING_COMPILED = "Models can't load compiled packages from the project."
_NOT_FOUND = " not found."
"""What numpy says of a file, without naming it otherwise."""
_NO_NETWORK = re.compile("failure in name resolution|Network is unreachable")
_NAMED_FILES = 3
_LOOK_SECONDS = 0.01
_LOOKS_PER_REQUEST = 100


@dataclass
class Outcome:
    """What a model has left when it ended."""

    has_main: bool
    returned: object = None
    """What its main() made of the parameters."""
    named: dict = field(default_factory=dict)
    """The variables of a script's top level, those that it finished last at the end."""
    variables: dict = field(default_factory=dict)
    """All that its top level has, also functions and what it imports."""


class Project:
    def __init__(self, workspace, copy):
        self.workspace = workspace
        self._copy = copy
        self._opened = None
        self._last_written = None
        self._bringing = threading.Lock()

    def run(self, entry_path, parameters, given):
        """Runs the model once, with some variables that it is given. Modules that it loads stay loaded."""
        tree = parse_source(self.workspace, entry_path)
        outcome = Outcome(has_main(tree))
        _bring_up_to_date(self._copy, self.workspace)
        file = os.path.join(self._copy, entry_path)
        folders = [os.path.dirname(file), *(os.path.join(self._copy, folder) for folder in SOURCE_FOLDERS)]
        sys.path[:0] = dict.fromkeys(os.path.normpath(folder) for folder in folders)
        sys.argv = [file]
        sys.dont_write_bytecode = True
        os.chdir(os.path.dirname(file))
        module = types.ModuleType(_MODEL_NAME if outcome.has_main else "__main__")
        vars(module).update(given, __file__=file)
        _begin_chance(file, parameters)
        sys.modules[module.__name__] = module  # dataclasses and the like look for it there
        self._opened = set()
        sys.addaudithook(self._note_opened)
        os.stat, os.lstat = map(self._noting_missed, (os.stat, os.lstat))
        try:
            exec(compile(tree, file, "exec"), module.__dict__)
            if outcome.has_main:
                outcome.returned = module.main(**_as_declared(parameters, module.main))
        except SystemExit as exit:  # scripts may end so when all went well
            if exit.code not in (None, 0):
                raise
        finally:
            wanted = {path for path in self._opened if not self._has_made_folder(path)}
            self._opened = None
            paths = sorted(path for path in wanted if not self._is_file_in(wanted, path))
            tell({"type": "opened", "paths": paths})  # also of a model that fails: it may want another file
            self._tell_written()
        outcome.variables = vars(module)
        outcome.named = {name: vars(module)[name] for name in _names_in(tree) if name in vars(module)}
        return outcome

    def name_files(self, text):
        """Calls the project's files as the person does, who doesn't know of the copy."""
        return re.sub(f"{re.escape(self._copy)}/?", "", text)

    def describe_failure(self, error):
        """Tells an error from where the model's own code begins, and puts it where that was last."""
        trace = error.__traceback__
        while trace is not None and not self._path_within(trace.tb_frame.f_code.co_filename):
            trace = trace.tb_next
        frames = [self._describe_frame(each, line) for each, line in traceback.walk_tb(trace)]
        last = next((frame for frame in reversed(frames) if frame["context"] == "user"), None)
        if isinstance(error, SyntaxError) and self._path_within(error.filename):  # it has no frame there
            last = {"fileName": self._path_within(error.filename), "lineNumber": error.lineno or 1}
        name = type(error).__name__
        message = self.name_files(f"{name}: {error}" if str(error) else name)
        if advice := self._advise_on(error):
            message = f"{message.removesuffix('.')}. {advice}"
        issue = {"message": message, "code": name, "type": "runtime", "severity": "error", "stackFrames": frames[::-1]}
        if last:
            issue["location"] = {"fileName": last["fileName"], "startLineNumber": last["lineNumber"], "startColumn": 1}
        return issue

    def _advise_on(self, error):
        """Says what models can't do, and what to do instead, where Python's own words lead astray."""
        text = str(error)
        if isinstance(error, ModuleNotFoundError) and error.name:
            return _advise_on_module(error.name)
        if isinstance(error, ImportError) and "invalid ELF header" in text:
            return _NOTHING_COMPILED
        if isinstance(error, FileNotFoundError):
            is_numpy = text.endswith(_NOT_FOUND)
            return self._advise_on_file(text.removesuffix(_NOT_FOUND) if is_numpy else error.filename)
        if isinstance(error, EOFError) and "reading a line" in text:
            return "Nobody is asked while a model runs. Make it a parameter of main()."
        if _NO_NETWORK.search(text):
            return "Models can't reach the network. Put what they need into the project."
        if isinstance(error, PermissionError) and _leads_through("multiprocessing", error):
            return "Models run in one process. Leave out 'workers', or set it to 1."
        return None

    def _advise_on_file(self, name):
        """The file may well be there for others, and also in the project: people write whole paths to such files."""
        if name in (None, self._last_written):
            return None
        path = os.path.abspath(os.fsdecode(name))
        if self._path_within(path):
            return None
        parts = path.split(os.sep)
        ends = (os.path.join(*parts[first:]) for first in range(1, len(parts)))
        known = next(filter(os.path.exists, ends), None)
        way = f"Write '{known}'." if known else f"Put a copy beside the model, and write '{parts[-1]}'."
        return f"Models read the files of their own project only. {way}"

    def _describe_frame(self, frame, line):
        code = frame.f_code
        inside = self._path_within(code.co_filename)
        return {
            "functionName": "<anonymous>" if code.co_name == "<module>" else code.co_name,
            "fileName": inside or os.path.basename(code.co_filename),
            "lineNumber": line,
            "columnNumber": 1,
            "context": "user" if inside else "framework",
        }

    def _note_opened(self, event, arguments):
        if self._opened is None:
            return
        if event in ("os.listdir", "os.scandir"):
            self._note_listed(arguments[0], sys._getframe(1))
        if event not in ("open", "os.rename") or not isinstance(arguments[0], (str, bytes, os.PathLike)):
            return
        flags = arguments[2] if event == "open" else os.O_RDONLY  # what gets another name is read by that one
        path = self._path_within(os.path.abspath(os.fsdecode(arguments[0])))
        if path and not flags & os.O_TRUNC:
            self._bring(path)
        if flags & (os.O_WRONLY | os.O_RDWR):
            self._last_written = arguments[0]
        elif path and not self._has_written(path):
            self._note_wanted(path)

    def _has_made_folder(self, path):
        return os.path.isdir(os.path.join(self._copy, path)) and self._has_written(path)

    def _is_file_in(self, folders, path):
        """A folder that was listed stands for its files, of which there may be thousands."""
        return (os.path.dirname(path) or ".") in folders and os.path.isfile(os.path.join(self._copy, path))

    def _noting_missed(self, look):
        """Python announces no look at a file, and a model may be made otherwise once there is one."""

        @functools.wraps(look)
        def look_and_note(*arguments, **named):
            try:
                return look(*arguments, **named)
            except FileNotFoundError as error:
                path = self._path_within(os.path.abspath(os.fsdecode(error.filename)))
                if path and self._opened is not None:
                    self._note_wanted(path)
                raise

        return look_and_note

    def _note_wanted(self, path):
        is_module = path in SOURCE_FOLDERS or path.endswith((".py", ".pyc"))  # those are known from the imports
        if not is_module and not _FOREIGN_LETTER.search(path):
            self._opened.add(path)

    def _has_written(self, path):
        return os.path.exists(os.path.join(self._copy, path)) and not os.path.exists(os.path.join(self.workspace, path))

    def _bring(self, path):
        """Has the kernel copy a large file, which it does only when a model reads it."""
        original, target = (os.path.join(folder, path) for folder in (self.workspace, self._copy))
        with self._bringing:
            if not _stands_in(target) or not os.path.exists(original):  # the model's own may have that time
                return
            for look in itertools.count():
                if not _stands_in(original):
                    break
                if look % _LOOKS_PER_REQUEST == 0:
                    tell({"type": "wanted", "path": path})
                time.sleep(_LOOK_SECONDS)
            os.remove(target)
            if os.path.exists(original):  # otherwise it was deleted meanwhile
                _copy_file(original, target)

    def _note_listed(self, name, caller):
        """Python also lists folders by itself, to find modules."""
        if isinstance(name, int) or "importlib" in caller.f_code.co_filename:
            return
        folder = os.path.relpath(os.path.abspath(os.fsdecode(name or ".")), self._copy)
        if not folder.startswith(".."):
            self._opened.add(folder)

    def _path_within(self, name):
        if not isinstance(name, str) or not os.path.isabs(name):
            return None
        path = os.path.relpath(name, self._copy)
        return None if path.startswith("..") or path == "." else path

    def _tell_written(self):
        """The next run finds the project as it is, without what this one has written."""
        written = sorted(_differences(self._copy, self.workspace))
        if not written:
            return
        named, others = written[:_NAMED_FILES], len(written) - _NAMED_FILES
        names = [*named, f"{others} more"] if others > 0 else named
        listed = " and ".join(filter(None, [", ".join(names[:-1]), names[-1]]))
        verb = "isn't" if len(written) == 1 else "aren't"
        print(f"{listed} {verb} kept. «Export …» saves the model.", file=sys.__stdout__)


def _advise_on_module(name):
    package, *inner = name.split(".")
    found = PathFinder.find_spec(package)
    if found is None and package in ("pandas", "matplotlib"):  # thousands of files, many of them compiled
        return "Models can't use pandas or matplotlib. Read tables with numpy or csv."
    if found is None and package == "cadquery":  # itself Python alone, but it needs compiled packages
        return "Models in Python are built with build123d, not with CadQuery."
    if found is None:
        return f"To use it, put the folder of the package '{package}' into the project, if it is written in Python alone."
    folders = found.submodule_search_locations or []
    is_compiled = any(glob.glob(os.path.join(glob.escape(folder), *inner) + ".*.so") for folder in folders)
    return _NOTHING_COMPILED if is_compiled else None  # for another Python


def _leads_through(package, error):
    return any(package in frame.f_globals.get("__name__", "").split(".") for frame, _ in traceback.walk_tb(error.__traceback__))


def _begin_chance(file, parameters):
    """Has a model draw the same numbers whenever it runs: for its picture, and for prints and tests."""
    with open(file, "rb") as source:
        seed = source.read() + json.dumps(parameters, sort_keys=True).encode()
    random.seed(seed)
    if numpy := sys.modules.get("numpy"):
        numpy.random.seed(random.getrandbits(32))


def _as_declared(parameters, main):
    """In JSON, 3.0 is 3. A model that writes its size on a part wants the former."""
    declared = inspect.signature(main).parameters
    wants_float = {name for name, parameter in declared.items() if isinstance(parameter.default, float)}
    return {
        name: float(value) if name in wants_float and type(value) is int else value
        for name, value in parameters.items()
    }


def _names_in(tree):
    """What is named by a block, such as "with", is finished at the end of it."""
    ends = {}
    for node in statements_of(tree.body):
        own = [node] if not hasattr(node, "body") else [
            *(item.optional_vars for item in getattr(node, "items", ()) if item.optional_vars),
            *([node.target] if hasattr(node, "target") else []),
        ]
        for each in own:
            for name in ast.walk(each):
                if isinstance(name, ast.Name) and isinstance(name.ctx, ast.Store):
                    ends[name.id] = max(ends.get(name.id, (0, 0)), (node.end_lineno, node.end_col_offset))
    return sorted(ends, key=ends.get)


def _bring_up_to_date(copy, original):
    """Makes a folder the same as another one, and touches only what differs."""
    os.makedirs(copy, exist_ok=True)
    wanted = {entry.name: entry for entry in os.scandir(original)}
    for entry in os.scandir(copy):
        known = wanted.get(entry.name)
        if known and known.is_dir() == entry.is_dir(follow_symlinks=False) and not entry.is_symlink():
            continue
        if entry.is_dir(follow_symlinks=False):
            shutil.rmtree(entry.path)
        else:
            os.remove(entry.path)
    for name, entry in wanted.items():
        target = os.path.join(copy, name)
        if entry.is_dir():
            _bring_up_to_date(target, entry.path)
        elif not _is_same(target, entry.path):
            if os.path.exists(target):
                os.remove(target)  # a model may have made it unwritable
            _copy_file(entry.path, target)


def _stands_in(path):
    """The kernel gives the time 0 to empty files that stand in for large ones, and have their size."""
    try:
        return os.stat(path).st_mtime_ns == 0
    except FileNotFoundError:
        return False


def _copy_file(original, target):
    if not _stands_in(original):
        shutil.copy2(original, target)
        return
    with open(target, "wb") as file:
        file.truncate(os.path.getsize(original))
    shutil.copystat(original, target)


def _differences(copy, original, folder=""):
    """Lists the files that a folder has otherwise than another one, or alone."""
    for entry in os.scandir(os.path.join(copy, folder)):
        path = os.path.join(folder, entry.name)
        if entry.is_dir(follow_symlinks=False):
            yield from _differences(copy, original, path)
        elif not _is_same(entry.path, os.path.join(original, path)):
            yield path


def _is_same(copy, original):
    try:
        one, other = os.stat(copy), os.stat(original)
    except FileNotFoundError:
        return False
    return (one.st_size, one.st_mtime_ns) == (other.st_size, other.st_mtime_ns)
