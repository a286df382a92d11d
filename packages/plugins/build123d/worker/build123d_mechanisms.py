"""Reads what a model says about how its parts move. No fault in it costs the model its shapes."""

import inspect
import json

_MEMBERS = ("mechanism", "mechanismIntent")


def read_mechanism(made, variables, parameters):
    """Takes what main() returned beside its shapes, or else the script's variable or function 'mechanism'."""
    if isinstance(made, dict) and "shapes" in made and any(made.get(name) is not None for name in _MEMBERS):
        return _checked({name: made[name] for name in _MEMBERS if made.get(name) is not None})
    exported = variables.get("mechanism")
    if not inspect.isfunction(exported):
        return _checked({"mechanism": exported})
    try:
        given = inspect.signature(exported).bind(**_taken_by(exported, parameters))
    except TypeError:
        return {}  # a function of the model's own, which needs other arguments
    try:
        return _checked({"mechanism": exported(*given.args, **given.kwargs)})
    except Exception as error:
        recovery = "Fix the error in mechanism(); the model has no mechanism until then."
        return _fault(f'mechanism() raised "{type(error).__name__}: {error}".', recovery)


def _taken_by(function, parameters):
    taken = inspect.signature(function).parameters
    if any(each.kind is each.VAR_KEYWORD for each in taken.values()):
        return parameters
    return {name: value for name, value in parameters.items() if name in taken}


def _checked(told):
    """Scripts use the name for other things as well, such as a shape."""
    if not all(isinstance(value, dict) for value in told.values()):
        return {}
    try:
        json.dumps(told, allow_nan=False)
        return told
    except (TypeError, ValueError, RecursionError) as error:
        recovery = "Use plain data: dictionaries, lists, texts, numbers and booleans."
        return _fault(f"The mechanism can't be written as JSON: {error}.", recovery)


def _fault(message, recovery):
    return {"mechanismDiagnostics": [{"code": "EXPORT_FAILED", "path": "", "message": message, "recovery": recovery}]}
