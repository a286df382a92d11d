"""Answers the requests of a kernel, one JSON object a line.

The protocol has standard input and output for itself. What the model prints is sent as events, and what libraries print
goes to standard error.
"""

import io
import json
import os
import queue
import signal
import sys
import threading
import _thread

PROTOCOL_VERSION = 1


class ReportedError(Exception):
    """What is wrong with a model, as the person who wrote it is told."""

    def __init__(self, issues):
        super().__init__(issues[0]["message"])
        self.issues = issues


class _Cancelled(BaseException):
    """No `except Exception` of a model may catch it."""


def serve(worker, methods, describe_failure):
    """Answers requests until the kernel is gone. A method gets its parameters and answers plain data."""
    _Server(worker, methods, describe_failure).run()


class _Server:
    def __init__(self, worker, methods, describe_failure):
        self._worker = worker
        self._methods = methods
        self._describe_failure = describe_failure
        self._requests = queue.SimpleQueue()
        self._running = None
        self._cancelled = None
        self._sequence = 0
        self._lock = threading.Lock()
        self._input = os.fdopen(os.dup(0), "rb")
        self._output = os.fdopen(os.dup(1), "wb", buffering=0)
        sys.stdin = open(os.devnull)  # exit() closes it
        os.dup2(sys.stdin.fileno(), 0)
        os.dup2(2, 1)
        sys.stdout = _PrintedLines(self._tell_printed)

    def run(self):
        signal.signal(signal.SIGINT, self._give_up_cancelled)
        threading.Thread(target=self._read, daemon=True).start()
        self._send({"type": "ready", "protocolVersion": PROTOCOL_VERSION, "worker": self._worker})
        while True:
            request = self._requests.get()
            self._answer(request["requestId"], request["method"], request["params"])
            if request["method"] == "shutdown":
                os._exit(0)

    def _answer(self, request_id, method, params):
        self._sequence = 0
        self._running = request_id
        try:
            self._give_up_cancelled()
            result = None if method == "shutdown" else self._methods[method](**params)
            sys.stdout.flush()
            answer = {"result": result}
            json.dumps(answer, allow_nan=False)  # what can't be sent is the model's fault, too
        except _Cancelled:
            issue = {"message": "The request was cancelled.", "code": "CANCELLED", "type": "runtime", "severity": "error"}
            answer = {"error": {"issues": [issue]}}
        except ReportedError as error:
            answer = {"error": {"issues": error.issues}}
        except BaseException as error:  # a model may also call exit()
            answer = {"error": {"issues": [self._describe_failure(error)]}}
        finally:
            self._running = None
        self._send({"requestId": request_id, **answer})

    def _read(self):
        for line in self._input:
            request = json.loads(line)
            if request["method"] != "cancel":
                self._requests.put(request)
            else:
                self._cancelled = request["requestId"]  # which may not have begun
                if self._cancelled == self._running:
                    _thread.interrupt_main()
        os._exit(0)  # nobody asks any more

    def _give_up_cancelled(self, _signal=None, _frame=None):
        if self._cancelled is not None and self._cancelled == self._running:
            self._cancelled = None
            raise _Cancelled

    def _tell_printed(self, text):
        if self._running is None:
            return
        self._sequence += 1
        self._send({
            "protocolVersion": PROTOCOL_VERSION,
            "type": "event",
            "requestId": self._running,
            "sequence": self._sequence,
            "event": {"type": "printed", "text": text},
        })

    def _send(self, message):
        line = json.dumps(message, allow_nan=False).encode() + b"\n"
        with self._lock:
            view = memoryview(line)
            while view:
                view = view[self._output.write(view):]


class _PrintedLines(io.TextIOBase):
    """Hands on what is printed, a line at a time."""

    _LONGEST = 8192

    def __init__(self, tell):
        super().__init__()
        self._tell = tell
        self._held = ""

    def writable(self):
        return True

    def write(self, text):
        *lines, self._held = (self._held + text).split("\n")
        for line in lines:
            self._tell(line[: self._LONGEST])
        if len(self._held) > self._LONGEST:
            self.flush()
        return len(text)

    def flush(self):
        if self._held:
            self._tell(self._held[: self._LONGEST])
            self._held = ""

