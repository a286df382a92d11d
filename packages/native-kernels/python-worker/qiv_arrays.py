"""Writes arrays of numbers to a file that a kernel reads without copying them."""

import json
import os
import struct
import sys


def write_arrays(folder, name, header, arrays):
    """Behind the header's length and the header as JSON stand the arrays, of 4-byte numbers each, in their order."""
    if sys.byteorder != "little":
        raise RuntimeError("Arrays are exchanged by little-endian machines only.")
    counts = [len(array) for array in arrays]
    text = json.dumps({**header, "counts": counts}).encode()
    text += b" " * (-len(text) % 4)
    path = os.path.join(folder, name)
    with open(path, "wb") as file:
        file.write(struct.pack("<I", len(text)))
        file.write(text)
        for array in arrays:
            array.tofile(file)
    return {"artifactPath": path, "byteLength": os.path.getsize(path)}
