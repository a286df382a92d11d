// Images and documents cost the most of a request, and providers take only so many. The oldest give way.

import type { ImageContent, Message, TextContent } from '@earendil-works/pi-ai';
import { isPlainRecord, type JsonValue } from '@zorlen/core';
import { isAttachmentPath } from '../contract/attachments.ts';
import type { History } from '../contract/history.ts';
import { fileRefBlockSchema, type ProviderMessage } from '../contract/messages.ts';
import type { DocumentSentinels, RequestDocuments } from './documents.ts';

/**
 * What one attachment counts against the bounds.
 */
export interface AttachmentMeasure {
  /** Characters of base64. */
  readonly size: number;
  /**
   * Images count toward both bounds, everything else toward the size alone.
   */
  readonly image: boolean;
}

export interface AttachmentBounds {
  /** Characters of base64. */
  readonly budget?: number;
  readonly imageLimit?: number;
}

/**
 * Both bounds may be reached exactly; evictions begin beyond them. 24,000,000 characters of base64
 * hold 18,000,000 bytes of files.
 */
const defaultBounds = { budget: 24_000_000, imageLimit: 100 };

/**
 * An eviction makes room for later attachments too: each one changes the beginning of the request, which providers
 * then charge for anew.
 */
const attachmentBudgetFloor = 0.75;

/** The positions of the attachments to leave out. They are given with the oldest first. */
export function planAttachmentEvictions(
  measures: readonly AttachmentMeasure[],
  { budget = defaultBounds.budget, imageLimit = defaultBounds.imageLimit }: AttachmentBounds = {},
): Set<number> {
  // The list is played through from the oldest on, so each decision rests on what came before it.
  // With the same bounds, a longer history therefore evicts all that a shorter one did, and the
  // beginning of the request stays stable.
  const evicted = new Set<number>();
  // Positions in ascending order, so the first is the oldest that is still there.
  const admitted: number[] = [];
  const total = { size: 0, images: 0 };
  // Takes a place in `admitted`, not a position in `measures`.
  const evict = (place: number): void => {
    const [position] = admitted.splice(place, 1);
    evicted.add(position!);
    total.size -= measures[position!]!.size;
    if (measures[position!]!.image) total.images -= 1;
  };
  for (const [position, measure] of measures.entries()) {
    admitted.push(position);
    total.size += measure.size;
    if (measure.image) total.images += 1;
    if (total.size > budget) {
      // With the default budget this goes on down to 18,000,000. The newest is spared here, even
      // when it is too large by itself.
      while (total.size > budget * attachmentBudgetFloor && admitted.length > 1) evict(0);
    }
    if (total.images > imageLimit) {
      // With the default limit, the 101st image brings the number down to 75, so 26 leave at once.
      const floor = Math.floor(imageLimit * attachmentBudgetFloor);
      while (total.images > floor) {
        const oldest = admitted.findIndex((one) => measures[one]!.image);
        // The newest attachment isn't evicted for the number of images. With a limit of 1 the
        // floor is 0, and without this stop the image that has just come would go too.
        if (oldest < 0 || oldest === admitted.length - 1) break;
        evict(oldest);
      }
    }
    // The size loop stops at the floor or at one attachment. A total that is still beyond the
    // budget thus belongs to the newest alone.
    if (total.size > budget) evict(0); // larger than the whole budget
  }
  return evicted;
}

export interface DurableAttachment {
  /** The list of the message in which it stands: its content, or the images of a screenshot. */
  readonly kind: 'block' | 'image';
  /**
   * Counts all items of that list, also those that are no attachments, since `omitAttachments`
   * looks them up by the same count.
   */
  readonly index: number;
  readonly measure: AttachmentMeasure;
}

/**
 * Finds attachments by the shape of the content: a list is searched for blocks, a record for its
 * `images`. Plain text and tool inputs yield none.
 */
export function durableAttachmentsOf(message: ProviderMessage): DurableAttachment[] {
  const content: unknown = message.content;
  if (message.role === 'tool-input') return [];
  if (Array.isArray(content)) return measured(content, 'block', measureOfBlock);
  const images = isPlainRecord(content) ? content.images : undefined;
  return Array.isArray(images) ? measured(images, 'image', measureOfImage) : [];
}

/** What to leave out of one message: positions in the lists of `DurableAttachment`. */
export interface Omission {
  readonly blocks: ReadonlySet<number>;
  readonly images: ReadonlySet<number>;
  /** Whether a request was refused for these attachments. Else they give way to newer ones. */
  readonly isRefused?: boolean;
  /** Whether all that the message says is left out. */
  readonly isWhole?: boolean;
}

/** What to leave out of a stored history, by message id. */
export function planOmissions(
  history: History,
  bounds?: AttachmentBounds,
): ReadonlyMap<string, Omission> {
  // Keeps the order of the history, which has to begin with the oldest message: the planner knows
  // age by position alone.
  const attachments = history.flatMap((message) =>
    durableAttachmentsOf(message).map((attachment) => ({ ...attachment, messageId: message.id })),
  );
  const measures = attachments.map(({ measure }) => measure);
  // Only messages that lose something get an entry.
  const omissions = new Map<string, { blocks: Set<number>; images: Set<number> }>();
  for (const position of planAttachmentEvictions(measures, bounds)) {
    const { messageId, kind, index } = attachments[position]!;
    const { blocks, images } = omissions.getOrInsertComputed(messageId, () => {
      return { blocks: new Set(), images: new Set() };
    });
    (kind === 'block' ? blocks : images).add(index);
  }
  return omissions;
}

/** Leaves out all attachments of a message that a request was refused for. */
export function omissionOfRefused(message: ProviderMessage): Omission {
  // One message yields attachments of one kind, so at least one of the two sets is empty.
  const attachments = durableAttachmentsOf(message);
  const placesOf = (kind: DurableAttachment['kind']) =>
    new Set(attachments.filter((one) => one.kind === kind).map(({ index }) => index));
  return { blocks: placesOf('block'), images: placesOf('image'), isRefused: true };
}

/** Leaves out a message that the provider holds back. It keeps its place. */
export const wholeOmission: Omission = { blocks: new Set(), images: new Set(), isWhole: true };

/**
 * Returns a changed copy and leaves the given message as it was. The omission must come from this
 * very message, since it knows its attachments by position alone.
 */
export function omitAttachments(message: ProviderMessage, omission: Omission): ProviderMessage {
  const content: unknown = message.content;
  if (message.role === 'tool-input') return message;
  if (omission.isWhole) {
    return { ...message, content: textOfHeldBack } as ProviderMessage;
  }
  if (Array.isArray(content)) {
    const blocks = content.map((block: unknown, index) => {
      if (!omission.blocks.has(index) || !isPlainRecord(block)) return block;
      const filename = typeof block.filename === 'string' ? block.filename : undefined;
      // The block is replaced, not removed, so the other blocks keep their positions.
      return { type: 'text', text: textOfOmission(subjectOf(filename), omission.isRefused) };
    });
    return { ...message, content: blocks } as ProviderMessage;
  }
  if (!isPlainRecord(content) || !Array.isArray(content.images)) return message;
  // Images are taken out of the list. One sentence in `message` stands for all of them, behind
  // what the message said already.
  const images = content.images.filter((_, index) => !omission.images.has(index));
  const told = [content.message, textOfOmission('A screenshot', omission.isRefused)];
  const changed = { ...content, images, message: told.filter(Boolean).join(' ') };
  return { ...message, content: changed as JsonValue } as ProviderMessage;
}

/**
 * Where an attachment stands in the request, so that an eviction finds its way back from a
 * position in the measures.
 */
interface Slot {
  readonly messageIndex: number;
  readonly blockIndex: number;
  readonly measure: AttachmentMeasure;
  readonly name: string | undefined;
}

/** Fits what is about to be sent. Without an eviction the context stays the very same. */
export function fitAttachmentBudget<Context extends { readonly messages: readonly Message[] }>(
  context: Context,
  documents: RequestDocuments,
  sentinels: DocumentSentinels,
  bounds?: AttachmentBounds,
): { readonly context: Context; readonly omitted: number } {
  const slots = context.messages.flatMap((message, index) =>
    slotsOf(message, index, documents, sentinels),
  );
  const measures = slots.map(({ measure }) => measure);
  const evicted = planAttachmentEvictions(measures, bounds);
  if (evicted.size === 0) return { context, omitted: 0 };
  const messages = [...context.messages];
  for (const position of evicted) {
    const { messageIndex, blockIndex, name } = slots[position]!;
    // Read from the copy, so that a second eviction in the same message builds on the first. The
    // cast holds because `slotsOf` gives slots only for content that is a list.
    const message = messages[messageIndex] as Message & { readonly content: readonly Block[] };
    // `with` copies the list and keeps its length: the caller's context stays untouched, and the
    // remaining block indexes stay right.
    const content = message.content.with(blockIndex, {
      type: 'text',
      text: textOfOmission(subjectOf(name)),
    });
    messages[messageIndex] = { ...message, content } as Message;
  }
  return { context: { ...context, messages }, omitted: evicted.size };
}

type Block = TextContent | ImageContent;

function slotsOf(
  { role, content }: Message,
  messageIndex: number,
  documents: RequestDocuments,
  sentinels: DocumentSentinels,
): Slot[] {
  if ((role !== 'user' && role !== 'toolResult') || typeof content === 'string') return [];
  return content.flatMap((block, blockIndex): Slot[] => {
    const place = { messageIndex, blockIndex };
    if (block.type === 'image') {
      const measure = { size: block.data.length, image: true };
      return [{ ...place, measure, name: undefined }];
    }
    // A document stands in the context as a text block with a sentinel, while its data lies in
    // `documents`. The data is what gets measured, not the short text.
    const key = sentinels.standaloneSentinel(block.text);
    // Text without a sentinel, or with a key that has no document, is ordinary text. `hasOwn`
    // keeps inherited names such as `toString` from counting as keys.
    if (key === undefined || !Object.hasOwn(documents, key)) return [];
    const { data, filename } = documents[key]!;
    return [{ ...place, measure: { size: data.length, image: false }, name: filename }];
  });
}

function measured(
  items: readonly unknown[],
  kind: DurableAttachment['kind'],
  measureOf: (item: unknown) => AttachmentMeasure | undefined,
): DurableAttachment[] {
  // The index is taken before other items fall away: an image behind one text block keeps index 1.
  return items.flatMap((item, index) => {
    const measure = measureOf(item);
    return measure ? [{ kind, index, measure }] : [];
  });
}

/**
 * Measures images that stand in the block itself and references to files. Other blocks give
 * undefined and are passed over.
 */
function measureOfBlock(block: unknown): AttachmentMeasure | undefined {
  if (!isPlainRecord(block)) return undefined;
  if (block.type === 'image' && typeof block.data === 'string') {
    return { size: block.data.length, image: true };
  }
  // A block that doesn't fit the schema leaves `reference` undefined instead of throwing.
  const { data: reference } = fileRefBlockSchema.safeParse(block);
  return (
    reference && {
      size: base64LengthOf(reference.byteLength),
      image: reference.mimeType.startsWith('image/'),
    }
  );
}

function measureOfImage(image: unknown): AttachmentMeasure | undefined {
  if (!isPlainRecord(image)) return undefined;
  const { dataUrl, path, byteLength } = image;
  const inline = typeof dataUrl === 'string' && /^data:[^,]*;base64,/.exec(dataUrl);
  // Only what follows the head counts: `data:image/png;base64,AAAA` has 26 characters, 22 of them
  // head, so its size is 4.
  if (inline) return { size: inline.input.length - inline[0].length, image: true };
  if (typeof path !== 'string' || !isAttachmentPath(path)) return undefined;
  // An image whose length isn't known has size 0, but still counts toward the number of images.
  return { size: base64LengthOf(byteLength), image: true };
}

function base64LengthOf(byteLength: unknown): number {
  // Base64 writes each begun group of 3 bytes as 4 characters: 30 bytes make 40, 31 make 44.
  return typeof byteLength === 'number' ? 4 * Math.ceil(byteLength / 3) : 0;
}

/**
 * The model reads this in place of the attachment, so it names what is gone and why.
 */
function textOfOmission(subject: string, isRefused = false): string {
  return isRefused
    ? `[${subject} was left out: the model server refused the request that held it.]`
    : `[${subject} was left out to make room for newer ones. Ask for it again if you need it.]`;
}

const textOfHeldBack = '[This was left out: the model’s provider holds answers to it back.]';

function subjectOf(filename: string | undefined): string {
  // An empty file name counts as none.
  return filename ? `The attachment ${filename}` : 'An attachment';
}
