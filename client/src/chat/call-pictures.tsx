/*
 * Separates the pictures in a tool's result from its other data, and shows them. picturesIn walks
 * through the result recursively, collects each picture once and gives back what remains.
 * CallPictures then chooses a way to read each kind: from the data address itself, from the chat's
 * folder, or through the application for a generated image. The kinds are told apart by their
 * members, so a new kind needs members that the earlier checks don't match.
 */
import type { FileRefBlock, ToolOutputMessage } from '@zorlen/agent-host/contract';
import { isPlainRecord, type JsonValue } from '@zorlen/core';
import type { Project } from '../project/project.ts';
import { Picture, SentFile } from './attachments.tsx';

/** A file of the chat, a picture within the result, or the path at which another maker's agent has left one. */
export type CallPicture = FileRefBlock | { readonly dataUrl: string } | { readonly path: string };

/** A picture in the one folder of which the application gives some to pages. */
const generated =
  /^(?:\/|[A-Z]:\\).*[\\/]\.codex[\\/]generated_images[\\/].+\.(?:gif|jpe?g|png|webp)$/i;
const MAX_PATH_CHARACTERS = 1000; // else long texts could take the expression seconds

function generatedPathsIn(text: string): readonly string[] {
  // A cheap test first, since most texts name no such folder and needn't be split.
  if (!text.includes('generated_images')) return [];
  // A path at the end of a sentence, as in 'Saved as /a/lid.png.', would otherwise keep the full
  // stop and fail the expression, which has to end with the file's extension.
  const words = text.split(/[\s"'<>()]+/).map((word) => word.replace(/[.,:;]$/, ''));
  return words.filter((word) => word.length <= MAX_PATH_CHARACTERS && generated.test(word));
}

/** The pictures in what a tool has answered, and the rest of it. */
export function picturesIn({ content, call }: Pick<ToolOutputMessage, 'content' | 'call'>): {
  readonly pictures: readonly CallPicture[];
  readonly rest: JsonValue | undefined;
} {
  // Keyed by path or data address, so that a picture told both in the content and in the call is
  // shown once, in the place where it was first found.
  const found = new Map<string, CallPicture>();
  // Gives back the value without its pictures, or undefined when nothing else was in it, which
  // tells the caller to drop the member too.
  const take = (value: JsonValue): JsonValue | undefined => {
    if (typeof value === 'string') {
      for (const path of generatedPathsIn(value)) found.set(path, { path });
      return value;
    }
    // Has to come before the walk through the members, or the picture's path and type would be
    // left in the rest as loose data.
    const picture = pictureOf(value);
    if (picture) {
      found.set('dataUrl' in picture ? picture.dataUrl : picture.path, picture);
      return undefined;
    }
    if (Array.isArray(value)) {
      const rest = value.flatMap((item) => take(item) ?? []);
      // A list that was empty from the start is data and stays; one that has lost all its entries
      // to the pictures goes.
      return rest.length > 0 || value.length === 0 ? rest : undefined;
    }
    if (!isPlainRecord(value)) return value;
    // For { success: true, images: [picture] } the list comes back as undefined, so its key goes
    // as well and { success: true } is left.
    const rest = Object.entries(value).flatMap(([key, member]) => {
      const left = take(member!);
      return left === undefined ? [] : [[key, left]];
    });
    return rest.length > 0 ? (Object.fromEntries(rest) as JsonValue) : undefined;
  };
  const rest = take(content);
  if (call?.content !== undefined) take(call.content); // agents of other makers may show pictures there alone
  return { pictures: [...found.values()], rest };
}

function pictureOf(value: JsonValue): CallPicture | undefined {
  if (!isPlainRecord(value)) return undefined;
  const { dataUrl, path, mimeType } = value;
  if (typeof mimeType !== 'string' || !mimeType.startsWith('image/')) return undefined;
  if (typeof dataUrl === 'string') return { dataUrl };
  // SentFile reads below the chat's own folder, so a path elsewhere, such as a project's 'a.png',
  // isn't taken for a stored picture.
  const isStored = typeof path === 'string' && path.startsWith('attachments/');
  return isStored ? (value as unknown as FileRefBlock) : undefined;
}

interface CallPicturesProps {
  readonly pictures: readonly CallPicture[];
  readonly chatId: string;
  readonly project: Project;
}

export function CallPictures({ pictures, chatId, project }: CallPicturesProps) {
  return (
    <div class="files">
      {pictures.map((picture) => {
        if ('dataUrl' in picture) {
          return (
            <Picture key={picture.dataUrl} name="A picture" read={() => readInline(picture)} />
          );
        }
        const { path } = picture;
        // Stored and generated pictures both have a path, but a generated one has nothing else, so
        // the type tells them apart.
        if ('mimeType' in picture) {
          return <SentFile key={path} block={picture} chatId={chatId} project={project} />;
        }
        const name = path.split(/[\\/]/).at(-1)!;
        return <Picture key={path} name={name} read={() => readGenerated(path)} />;
      })}
    </div>
  );
}

async function readInline({ dataUrl }: { readonly dataUrl: string }): Promise<Blob> {
  // atob takes the base64 part alone, so everything up to the first comma is cut off. It gives one
  // character for each byte, which the next line turns back into numbers.
  const data = atob(dataUrl.slice(dataUrl.indexOf(',') + 1));
  return new Blob([Uint8Array.from(data, (character) => character.charCodeAt(0))]);
}

/**
 * Asks the application for the bytes, as the path lies outside the project. If that fails, Picture
 * goes on showing the name.
 */
async function readGenerated(path: string): Promise<Blob> {
  const { bytes } = await qivPage.readGeneratedImage(path);
  return new Blob([bytes as Uint8Array<ArrayBuffer>]);
}
