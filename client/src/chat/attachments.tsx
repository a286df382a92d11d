// Files that the person gives with a message, before and after it was sent.

import { useSignal } from '@preact/signals';
import type { FileRefBlock } from '@zorlen/agent-host/contract';
import { randomUuid } from '@zorlen/core';
import { chatsDirectory } from '@zorlen/types';
import { useEffect } from 'preact/hooks';
import type { Project } from '../project/project.ts';

/** A file that waits to be sent. */
export interface GivenFile {
  readonly id: string;
  readonly name: string;
  readonly file: File;
}

/** What the agent can look at. Photos of phones have types that browsers don't know. */
export const acceptedFiles = 'image/*,.heic,.heif,application/pdf';

/** Types are missing for photos of phones, but never for PDFs. */
export const isPicture = ({ file }: GivenFile): boolean => file.type !== 'application/pdf';

export function giveFiles(files: Iterable<File>): GivenFile[] {
  return Array.from(files, (file) => ({ id: randomUuid(), name: file.name, file }));
}

export function GivenFiles({
  files,
  onRemove,
}: {
  readonly files: readonly GivenFile[];
  readonly onRemove: (id: string) => void;
}) {
  if (files.length === 0) return null;
  return (
    <ul class="files" aria-label="Files for this message">
      {files.map(({ id, name, file }) => (
        <li key={id}>
          <Picture name={name} read={async () => file} />
          <button type="button" aria-label={`Leave out ${name}`} onClick={() => onRemove(id)}>
            ×
          </button>
        </li>
      ))}
    </ul>
  );
}

export function nameOfFile({ mimeType, filename }: FileRefBlock): string {
  return filename ?? (mimeType.startsWith('image/') ? 'A picture' : 'A document');
}

/** A file of a message, as the chat keeps it. */
export function SentFile({
  block,
  chatId,
  project,
}: {
  readonly block: FileRefBlock;
  readonly chatId: string;
  readonly project: Project;
}) {
  const { path, mimeType: type } = block;
  const isImage = type.startsWith('image/');
  const read = async () => {
    const files = await project.files;
    const bytes = await files.readFile(`${chatsDirectory}/${chatId}/${path}`);
    return new Blob([bytes as Uint8Array<ArrayBuffer>], { type });
  };
  return <Picture name={nameOfFile(block)} {...(isImage && { read })} />;
}

/** The file's name takes the place of what can't be shown. */
export function Picture({
  name,
  read,
}: {
  readonly name: string;
  readonly read?: () => Promise<Blob>;
}) {
  const address = useSignal<string | undefined>(undefined);
  useEffect(() => {
    let shown: string | undefined;
    let isGone = false;
    const show = async (): Promise<void> => {
      const blob = await read?.();
      if (!blob || isGone) return;
      shown = URL.createObjectURL(blob);
      address.value = shown;
    };
    show().catch(() => undefined);
    return () => {
      isGone = true;
      if (shown !== undefined) URL.revokeObjectURL(shown);
    };
  }, []);
  const { value: src } = address;
  if (src === undefined) return <span class="file">{name}</span>;
  return <img src={src} alt={name} title={name} onError={() => (address.value = undefined)} />;
}
