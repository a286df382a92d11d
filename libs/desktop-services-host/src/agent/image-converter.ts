/*
 * Turns the routes a kernel host reports into the set of formats that can become JPEG, and sends
 * each conversion to that same client.
 */
import type { OpenImageConverter } from '@zorlen/agent-host';
import type { HostServices } from '../parts.ts';

/** Converts the images of the person in the project's kernel host, where the decoders are. */
export async function openImageConverter(
  { runtimeClientFor }: Pick<HostServices, 'runtimeClientFor'>,
  root: string,
): ReturnType<OpenImageConverter> {
  const client = await runtimeClientFor(root);
  // Capabilities are read after connecting; if there are none, the set of sources stays empty.
  await client.connect();
  const routes = client.capabilities?.routes ?? [];
  // A route from heic to jpeg without a kernelId adds heic, while one with a kernelId or another
  // target adds nothing.
  const sources = routes.flatMap(({ kernelId, sourceFormat, targetFormat }) =>
    kernelId === undefined && targetFormat === 'jpeg' ? (sourceFormat ?? []) : [],
  );
  return {
    transcodeSources: new Set(sources),
    async transcode(request) {
      const result = await client.transcode(request);
      if (result.success) return result.data[0]!.bytes;
      throw new Error(result.issues.map(({ message }) => message).join(' '));
    },
  };
}
