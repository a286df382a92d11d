// What an image file is, told from its headers without decoding a pixel.

export { imageFormats, type ImageFormat } from './image-formats.ts';
export { detectImageFormat, probeImage, type ImageProbe } from './probe-image.ts';
