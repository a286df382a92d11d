// Makes the manifests of packages with Python programs, for those who deliver Qiv.

export { packPython, type PackedPython } from './pack-python.ts';
export { pinFile } from './pin-file.ts';
export { pinWheels } from './pin-wheels.ts';
