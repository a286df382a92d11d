/*
 * Types the calls of libheif that decoding needs, and starts the library from a WebAssembly module
 * that the caller compiles. Decoding goes from a context, which reads the bytes, to the handle of
 * the primary image and on to its pixels. Each of the three has its own call that releases it.
 */
import { withoutModuleFactoryProcessListeners } from '@zorlen/runtime/kernel-services';

/** The part of the library that decodes an image. Its own declarations leave most answers open. */
export interface Libheif {
  /**
   * Typed `unknown`, so these values can be compared or handed back but not calculated with.
   */
  readonly heif_error_code: { readonly heif_error_Ok: unknown };
  readonly heif_colorspace: { readonly heif_colorspace_RGB: unknown };
  readonly heif_chroma: { readonly heif_chroma_interleaved_RGBA: unknown };
  readonly heif_channel: { readonly heif_channel_interleaved: unknown };
  heif_context_alloc(): object;
  /** Copies the bytes. */
  heif_context_read_from_memory(context: object, bytes: Uint8Array): LibheifError;
  heif_js_context_get_primary_image_handle(context: object): object | LibheifError | undefined;
  heif_js_decode_image2(
    handle: object,
    colorspace: unknown,
    chroma: unknown,
  ): DecodedImage | LibheifError | undefined;
  heif_image_release(image: object): void;
  heif_image_handle_release(handle: object): void;
  heif_context_free(context: object): void;
}

export interface LibheifError {
  readonly code: unknown;
  readonly subcode: unknown;
  readonly message: string;
}

export interface DecodedImage {
  readonly image: object;
  readonly channels: readonly {
    readonly id: unknown;
    readonly width: number;
    readonly height: number;
    /** Bytes from one row to the next. */
    readonly stride: number;
    readonly data: Uint8Array;
  }[];
}

/**
 * Of the declared answers only a failure has a `subcode`. The `in` operator throws on undefined,
 * so a missing answer has to be ruled out first.
 */
export function isFailure(answer: object): answer is LibheifError {
  return 'subcode' in answer;
}

export async function instantiateLibheif(
  compile: (url: string) => Promise<WebAssembly.Module>,
): Promise<Libheif> {
  const module = await compile(import.meta.resolve('libheif-js/libheif-wasm/libheif.wasm'));
  const { default: createLibheif } =
    (await import('libheif-js/libheif-wasm/libheif.js')) as unknown as {
      default: (options: object) => Libheif;
    };
  return withoutModuleFactoryProcessListeners(() =>
    createLibheif({
      instantiateWasm(
        imports: WebAssembly.Imports,
        done: (instance: WebAssembly.Instance, module: WebAssembly.Module) => void,
      ) {
        // The module is compiled already, so the instance can be created synchronously and its
        // exports returned at once.
        const instance = new WebAssembly.Instance(module, imports);
        done(instance, module);
        return instance.exports;
      },
    }),
  );
}
