// Makes the manifests of packages with Python programs, on each computer or for those who deliver Qiv.

export { downloadWheels } from './download-wheels.ts';
export { findPython, type PythonNeeds } from './find-python.ts';
export { packPython, type PackedPython } from './pack-python.ts';
export { pinFile } from './pin-file.ts';
export { detectHostIndicators } from '../variants/host-indicators.ts';
