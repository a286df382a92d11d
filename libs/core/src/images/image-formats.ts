/** The names of image formats, in files of chats and projects as well. Of the extensions, the first is preferred. */
export const imageFormats = {
  jpeg: { title: 'JPEG', mediaType: 'image/jpeg', extensions: ['jpg', 'jpeg'] },
  png: { title: 'PNG', mediaType: 'image/png', extensions: ['png'] },
  webp: { title: 'WebP', mediaType: 'image/webp', extensions: ['webp'] },
  gif: { title: 'GIF', mediaType: 'image/gif', extensions: ['gif'] },
  bmp: { title: 'BMP', mediaType: 'image/bmp', extensions: ['bmp'] },
  tiff: { title: 'TIFF', mediaType: 'image/tiff', extensions: ['tiff', 'tif'] },
  psd: { title: 'PSD', mediaType: 'image/vnd.adobe.photoshop', extensions: ['psd'] },
  heic: { title: 'HEIC', mediaType: 'image/heic', extensions: ['heic'] },
  heif: { title: 'HEIF', mediaType: 'image/heif', extensions: ['heif'] },
  avif: { title: 'AVIF', mediaType: 'image/avif', extensions: ['avif'] },
} as const satisfies Record<
  string,
  { readonly title: string; readonly mediaType: string; readonly extensions: readonly string[] }
>;

export type ImageFormat = keyof typeof imageFormats;
