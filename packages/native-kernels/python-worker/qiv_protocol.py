"""Answers the requests of a kernel, one JSON object a line.

The process that speaks with the kernel loads the libraries, and never runs a model. Each model runs in a fork of it,
which lives on with what was made: so no model can spoil the next one, and one that doesn't end is ended at once.

The protocol has standard input and output for itself. What a model prints is sent as events, and what libraries print
goes to standard error.
"""

import collections
import gc
import io
import itertools
import json
import os
import select
import signal
import sys
import threading

PROTOCOL_VERSION = 1


class ReportedError(Exception):
    """What is wrong with a model, as the person who wrote it is told."""

    def __init__(self, issues):
        super().__init__(issues[0]["message"])
        self.issues = issues


def tell(event):
    """Tells the kernel something of the model that runs in this process."""
    _Model.current.tell(event)


def serve(worker, methods, model_methods, describe_failure, name_files=str):
    """Answers requests until the kernel is gone. A method gets its parameters and answers plain data.

    `methods` must not run a model. Of `model_methods`, those that are called without a `handleId` get a process of
    their own. It is kept if they answer a `handleId`, and calls with that one reach the same process, until "release".
    Texts go through `name_files`, which calls the project's files as the person does.
    """
    keeper = _Keeper(methods, describe_failure)
    keeper.run(worker, lambda requests, answers: _Model(model_methods, describe_failure, name_files, requests, answers))


class _Keeper:
    """Speaks with the kernel, and starts and ends the processes of models."""

    def __init__(self, methods, describe_failure):
        self._methods = methods
        self._describe_failure = describe_failure
        self._waiting = collections.deque()
        self._running = None
        self._cancelled = set()
        self._processes = {}
        self._input = _Lines(os.dup(0))
        self._output = os.dup(1)
        sys.stdin = open(os.devnull)
        os.dup2(sys.stdin.fileno(), 0)
        os.dup2(2, 1)

    def run(self, worker, make_model):
        self._make_model = make_model
        gc.freeze()  # a collection would write to memory that all models share
        gc.enable()  # a worker may load its libraries without it
        self._send({"type": "ready", "protocolVersion": PROTOCOL_VERSION, "worker": worker})
        while True:
            while not self._waiting:
                self._read_requests()
            request = self._waiting.popleft()
            self._running = request["requestId"]
            answer = self._answer(request)
            self._cancelled.discard(self._running)
            self._send({"requestId": self._running, **answer})

    def _answer(self, request):
        method, params = request["method"], request["params"]
        if request["requestId"] in self._cancelled:
            return _failure("CANCELLED", "The request was cancelled.")
        if method == "release":
            process = self._processes.pop(params["handleId"], None)
            if process:
                process.end()
            return {"result": None}
        if method in self._methods:
            return _answer_by(self._methods[method], params, self._describe_failure)
        if "handleId" in params:
            process = self._processes.get(params["handleId"])
            return self._ask(process, request) if process else _failure("RELEASED", "The model was released.")
        process = _Process(self._make_model, [self._input.source, self._output, *self._pipes()])
        answer = self._ask(process, request)
        handle_id = (answer.get("result") or {}).get("handleId")
        if handle_id is None:
            process.end()
        else:
            self._processes[handle_id] = process
        return answer

    def _ask(self, process, request):
        """Passes on what the model prints. It may go on with what was cancelled, which nobody waits for."""
        request_id = request["requestId"]
        sequence = itertools.count(1)  # a model may tell things from several processes
        process.write(request)
        while request_id not in self._cancelled:
            ready, _, _ = select.select([self._input.source, process.answers.source], [], [])
            if self._input.source in ready:
                self._read_requests()
            if process.answers.source not in ready:
                continue
            lines = process.answers.read()
            if lines is None:
                return self._note_end(process)
            for line in lines:
                if line["requestId"] != request_id:
                    continue
                if "event" not in line:
                    del line["requestId"]
                    return line
                self._send({**line, "sequence": next(sequence)})
        return _failure("CANCELLED", "The request was cancelled.")

    def _note_end(self, process):
        if process in self._processes.values():
            os._exit(1)  # the kernel then knows that its handles are gone
        status = process.end()
        how = signal.Signals(-status).name if status < 0 else status
        return _failure("ENDED", f"The model ended its Python ({how}).")

    def _read_requests(self):
        lines = self._input.read()
        if lines is None:
            os._exit(0)  # nobody asks any more
        for line in lines:
            if line["method"] == "shutdown":  # also while a model runs
                self._send({"requestId": line["requestId"], "result": None})
                os._exit(0)
            if line["method"] != "cancel":
                self._waiting.append(line)
            elif line["requestId"] in (self._running, *(request["requestId"] for request in self._waiting)):
                self._cancelled.add(line["requestId"])

    def _pipes(self):
        return [pipe for process in self._processes.values() for pipe in process.pipes]

    def _send(self, message):
        _write_line(self._output, message)


class _Process:
    """A fork that runs one model."""

    def __init__(self, make_model, foreign_pipes):
        asked, requests = os.pipe()
        answers, answered = os.pipe()
        parent = os.getpid()
        self._id = os.fork()
        if self._id == 0:
            try:
                os.setpgid(0, 0)
                _end_with(parent)
                for pipe in (requests, answers, *foreign_pipes):
                    os.close(pipe)
                make_model(_Lines(asked), answered).run()
            finally:
                os._exit(1)
        os.close(asked)
        os.close(answered)
        self.answers = _Lines(answers)
        self.pipes = (requests, answers)
        self._exit_code = None

    def write(self, request):
        try:
            _write_line(self.pipes[0], request)
        except BrokenPipeError:
            pass  # reading its answer tells that it has ended

    def end(self):
        """Answers its exit code, or the signal that ended it as a negative number."""
        if self._exit_code is None:
            self._kill_all()
            _, status = os.waitpid(self._id, 0)
            self._exit_code = os.waitstatus_to_exitcode(status)
            for pipe in self.pipes:
                os.close(pipe)
        return self._exit_code

    def _kill_all(self):
        """A model may have started others."""
        os.kill(self._id, signal.SIGKILL)
        try:
            os.killpg(self._id, signal.SIGKILL)
        except ProcessLookupError:
            pass  # it had no time to make a group


def _end_with(parent):
    """A model in an endless loop doesn't notice that nobody asks any more."""
    if sys.platform == "linux":
        import ctypes

        ctypes.CDLL(None).prctl(1, signal.SIGKILL)  # PR_SET_PDEATHSIG
    if os.getppid() != parent:
        os._exit(0)  # it has ended before


class _Model:
    """Answers the requests to one model, in its own process."""

    current = None

    def __init__(self, methods, describe_failure, name_files, requests, answers):
        self._methods = methods
        self._describe_failure = describe_failure
        self._name_files = name_files
        self._requests = requests
        self._answers = answers
        self._lock = threading.Lock()  # a model may print from several threads
        self._running = None
        _Model.current = self
        # Python's own names for them keep both from being closed when a model sets others.
        sys.stdout = sys.__stdout__ = _printing_to(self._tell_printed, 1)
        sys.stderr = sys.__stderr__ = _printing_to(self._tell_printed, 2)

    def run(self):
        while True:
            lines = self._requests.read()
            if lines is None:
                os._exit(0)
            for request in lines:
                self._running = request["requestId"]
                answer = _answer_by(self._methods[request["method"]], request["params"], self._describe_failure)
                _flush_printed()
                with self._lock:
                    _write_line(self._answers, {"requestId": self._running, **answer})

    def _tell_printed(self, text):
        self.tell({"type": "printed", "text": self._name_files(text)})

    def tell(self, event):
        with self._lock:
            _write_line(self._answers, {
                "protocolVersion": PROTOCOL_VERSION,
                "type": "event",
                "requestId": self._running,
                "event": event,
            })


def _answer_by(method, params, describe_failure):
    try:
        answer = {"result": method(**params)}
        json.dumps(answer, allow_nan=False)  # what can't be sent is the model's fault, too
        return answer
    except ReportedError as error:
        return {"error": {"issues": error.issues}}
    except BaseException as error:  # a model may also call exit()
        return {"error": {"issues": [describe_failure(error)]}}


def _failure(code, message):
    return {"error": {"issues": [{"message": message, "code": code, "type": "runtime", "severity": "error"}]}}


class _Lines:
    """Reads JSON objects from a pipe as they come."""

    def __init__(self, source):
        self.source = source
        self._held = []

    def read(self):
        """Waits for some bytes, and answers the lines that they end. None when there will be no more."""
        read = os.read(self.source, 65536)
        if not read:
            return None
        *ends, rest = read.split(b"\n")
        lines = []
        for end in ends:
            lines.append(json.loads(b"".join([*self._held, end])))
            self._held = []
        self._held.append(rest)
        return lines


def _write_line(target, message):
    view = memoryview(json.dumps(message, allow_nan=False).encode() + b"\n")
    while view:
        view = view[os.write(target, view):]


def _flush_printed():
    """A model may have set others, and closed them."""
    for target in (sys.stdout, sys.stderr, sys.__stdout__, sys.__stderr__):
        try:
            target.flush()
        except Exception:
            pass


def _printing_to(tell, file_number):
    """Makes what Python prints to. Models also use its bytes, change its encoding, or hand it to other programs."""
    return io.TextIOWrapper(_PrintedLines(tell, file_number), "utf-8", "backslashreplace", write_through=True)


class _PrintedLines(io.BufferedIOBase):
    """Hands on what is printed, a line at a time."""

    _LONGEST = 8192

    def __init__(self, tell, file_number):
        super().__init__()
        self._tell = tell
        self._file_number = file_number
        self._held = b""

    def fileno(self):
        return self._file_number

    def isatty(self):
        return False

    def writable(self):
        return True

    def close(self):
        """Python prints on after a model has closed it."""
        self.flush()

    def write(self, printed):
        *lines, held = (self._held + bytes(printed)).split(b"\n")
        self._held = b"\r".join(held.split(b"\r")[-3:])  # a progress bar may go on for long
        for line in lines:
            self._tell_line(line)
        if len(self._held) > self._LONGEST:
            self.flush()
        return len(printed)

    def flush(self):
        held, self._held = self._held, b""
        if held:
            self._tell_line(held)

    def _tell_line(self, line):
        self._tell(_last_written_over(line)[: self._LONGEST].decode("utf-8", "replace"))


def _last_written_over(line):
    """Progress bars return to the beginning of their line, and write over it. Some clear it in the end."""
    pieces = line.split(b"\r")
    return next((piece for piece in reversed(pieces) if piece.strip()), pieces[0])
