"""Which parts a model has, and their STEP file."""

from dataclasses import dataclass

import build123d

from qiv_protocol import ReportedError

_BUILDERS = ("part", "sketch", "line")  # what the builders of solids, faces and curves call their result


@dataclass
class Part:
    name: str
    shape: object
    color: str | None = None
    opacity: float | None = None


def version():
    return getattr(build123d, "__version__", None)


def parts_of(made):
    """Takes a shape, a builder, or several of them in a list or by their names."""
    mechanism = None
    if isinstance(made, dict) and "shapes" in made:
        mechanism = made.get("mechanism")
        made = made["shapes"]
    return list(_parts_in(made, None)), mechanism


def _parts_in(made, name):
    if made is None:
        return
    for member in _BUILDERS:
        if not isinstance(made, build123d.Shape) and hasattr(made, member):
            made = getattr(made, member)
            break
    if isinstance(made, build123d.Shape):
        children = getattr(made, "children", ())
        if children:
            for child in children:
                yield from _parts_in(child, None)
        else:
            yield _part_of(made, name)
    elif isinstance(made, dict):
        for key, value in made.items():
            yield from _parts_in(value, str(key))
    elif isinstance(made, (list, tuple)):
        for value in made:
            yield from _parts_in(value, name)
    else:
        message = f"The model returned a {type(made).__name__}, which is no shape."
        raise ReportedError([{"message": message, "code": "NO_SHAPE", "type": "validation", "severity": "error"}])


def _part_of(shape, name):
    part = Part(name or getattr(shape, "label", "") or "Shape", shape)
    color = getattr(shape, "color", None)
    if color is not None:
        red, green, blue, part.opacity = tuple(color)
        part.color = "#" + "".join(f"{round(255 * channel):02x}" for channel in (red, green, blue))
    return part


def write_step(parts, path):
    shapes = [part.shape for part in parts]
    build123d.export_step(shapes[0] if len(shapes) == 1 else build123d.Compound(children=shapes), path)
