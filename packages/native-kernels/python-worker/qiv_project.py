"""Runs models of the project, each time from their sources as they are now."""

import importlib
import importlib.util
import linecache
import os
import sys
import traceback

from qiv_protocol import ReportedError

_MODEL_NAME = "__qiv_model__"


class Project:
    def __init__(self, workspace):
        self.workspace = workspace
        self._opened = None
        sys.dont_write_bytecode = True
        sys.addaudithook(self._note_opened)

    def run(self, entry_path, parameters):
        """Answers what the model makes, and the project's files that it has read on the way."""
        self._forget_modules()
        folder = os.path.join(self.workspace, os.path.dirname(entry_path))
        added = [folder, self.workspace] if folder != self.workspace else [self.workspace]
        path, sys.path = sys.path, [*added, *sys.path]
        os.chdir(self.workspace)
        self._opened = set()
        try:
            return _call_model(self._load(entry_path), parameters), sorted(self._opened)
        finally:
            self._opened = None
            sys.path = path

    def describe_failure(self, error):
        """Tells an error from where the model's own code begins, and puts it where that was last."""
        trace = error.__traceback__
        while trace is not None and not self._path_within(trace.tb_frame.f_code.co_filename):
            trace = trace.tb_next
        frames = [self._describe_frame(each, line) for each, line in traceback.walk_tb(trace)]
        last = next((frame for frame in reversed(frames) if frame["context"] == "user"), None)
        name = type(error).__name__
        issue = {
            "message": f"{name}: {error}" if str(error) else name,
            "code": name,
            "type": "runtime",
            "severity": "error",
            "stackFrames": frames[::-1],
        }
        if last:
            issue["location"] = {"fileName": last["fileName"], "startLineNumber": last["lineNumber"], "startColumn": 1}
        return issue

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

    def _load(self, entry_path):
        file = os.path.join(self.workspace, entry_path)
        spec = importlib.util.spec_from_file_location(_MODEL_NAME, file)
        module = importlib.util.module_from_spec(spec)
        sys.modules[_MODEL_NAME] = module  # dataclasses and the like look for it there
        spec.loader.exec_module(module)
        return module

    def _forget_modules(self):
        """Lets the project's modules be loaded anew, since their files may have changed."""
        for name, module in list(sys.modules.items()):
            if self._path_within(getattr(module, "__file__", None)):
                del sys.modules[name]
        importlib.invalidate_caches()
        linecache.clearcache()

    def _note_opened(self, event, arguments):
        if event != "open" or self._opened is None or not isinstance(arguments[0], (str, os.PathLike)):
            return
        path = self._path_within(os.fspath(arguments[0]))
        if path and not path.endswith((".py", ".pyc")):  # those are known from the imports
            self._opened.add(path)

    def _path_within(self, name):
        if not isinstance(name, str):
            return None
        path = os.path.relpath(os.path.join(self.workspace, name), self.workspace)
        return None if path.startswith("..") or path == "." else path


def _call_model(module, parameters):
    main = getattr(module, "main", None)
    if callable(main):
        return main(**parameters)
    if hasattr(module, "result"):
        return module.result
    message = "The model has neither a function main() that returns its shapes, nor a variable 'result' that holds them."
    raise ReportedError([{"message": message, "code": "NO_RESULT", "type": "validation", "severity": "error"}])
