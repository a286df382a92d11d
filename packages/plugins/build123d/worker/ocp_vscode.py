"""Stands in for the viewer in which published models show themselves, and keeps what it is given.

Models also set up that viewer, its cameras and its animations: that does nothing here.
"""

import sys

import build123d_shapes as _shapes

__all__ = [
    "show", "show_all", "show_object", "show_objects", "push_object", "show_clear", "reset_show",
    "Animation", "Camera", "Collapse", "ColorMap", "ImageFace", "UiTab",
    "combined_config", "get_colormap", "get_default", "get_defaults", "get_port", "open_viewer", "reset_defaults",
    "save_screenshot", "set_colormap", "set_defaults", "set_port", "set_viewer_config", "status", "unset_colormap",
    "workspace_config",
]

shown = []
is_used = False


def show(*objects, names=None, colors=None, alphas=None, **_):
    shown.clear()
    for index, one in enumerate(objects):
        name, color, alpha = (_item(values, index) for values in (names, colors, alphas))
        _keep(one, name or _name_of(one, sys._getframe(1)), color, alpha)


def show_object(one, name=None, options=None, parent=None, clear=False, color=None, alpha=None, **_):
    if clear:
        shown.clear()
    options = options if isinstance(options, dict) else {}
    name = name or _name_of(one, sys._getframe(1))
    _keep(one, name, options.get("color", color), options.get("alpha", alpha))


push_object = show_object


def show_all(variables=None, exclude=(), **_):
    shown.clear()
    for name, value in dict(variables or sys._getframe(1).f_locals).items():
        if name.startswith("_") or name in (exclude or ()):
            continue
        if isinstance(value, (list, tuple)) or _shapes.is_shape(value):
            _keep(value, name)


def show_clear():
    shown.clear()


def _keep(one, name, color=None, alpha=None):
    """Copies now, since the model may go on with it."""
    global is_used
    is_used = True
    shown.extend(_shapes.copies_to_show(one, name, color, alpha))


def _item(values, index):
    return values[index] if isinstance(values, (list, tuple)) and index < len(values) else None


def _name_of(one, frame):
    """Shapes without a label are called like the variable that holds them."""
    if getattr(one, "label", None):
        return None
    return next((name for name, value in frame.f_locals.items() if value is one and not name.startswith("_")), None)


class _Idle:
    """Whatever is done with it, nothing happens."""

    def __call__(self, *_, **__):
        return self

    def __getattr__(self, name):
        if name.startswith("__"):
            raise AttributeError(name)
        return self

    def __iter__(self):
        return iter(())


def __getattr__(name):
    if name.startswith("__"):
        raise AttributeError(name)
    return _Idle()


# Outside of VS Code the same viewer is called "ocp_viewer". Some import from its parts, such as "ocp_vscode.config".
__path__ = []
for _viewer in ("ocp_vscode", "ocp_viewer"):
    for _part in ("", ".animation", ".colors", ".comms", ".config", ".show", ".state"):
        sys.modules[f"{_viewer}{_part}"] = sys.modules[__name__]
