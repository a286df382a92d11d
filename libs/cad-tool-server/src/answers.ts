/*
 * Shapes what the tools answer into results of the protocol. Successful results pair text for the
 * model with `structuredContent` for clients that read fields, while a refusal has text only and
 * is marked `isError`. Screenshots have two forms, links to stored files or the image data itself.
 * Both share one caption and strip `dataUrl` from the structured part, so that large base64
 * strings are not repeated there.
 */
import { pathToFileURL } from 'node:url';
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import { summarizeTestModelOutput } from '@zorlen/chat/contract';
import type { z } from 'zod';
import type { screenshotOutput } from './cad-tools.ts';
import type { ToolRefusal } from './tool-call.ts';

type Capture = z.infer<typeof screenshotOutput>;

const MAX_DETAIL_CHARACTERS = 8000; // more says nothing new of why a call was refused

export function success(answer: Record<string, unknown>): CallToolResult {
  return { content: [{ type: 'text', text: JSON.stringify(answer) }], structuredContent: answer };
}

export function testSummary(output: Record<string, unknown>): CallToolResult {
  const { line } = summarizeTestModelOutput(output);
  return {
    content: [
      { type: 'text', text: line },
      { type: 'text', text: JSON.stringify(output) },
    ],
    structuredContent: output,
  };
}

/**
 * The details are added only if at least one of the two fields is defined; JSON.stringify then
 * leaves out the undefined one. Only the details are cut, so code and message stay whole.
 */
export function rpcFailure(answer: ToolRefusal): CallToolResult {
  const { errorCode, message, validationErrors, rawOutput } = answer;
  const hasDetails = validationErrors !== undefined || rawOutput !== undefined;
  const details = hasDetails ? `\n${cut(JSON.stringify({ validationErrors, rawOutput }))}` : '';
  return { isError: true, content: [{ type: 'text', text: `${errorCode}: ${message}${details}` }] };
}

/** Names the files of the images, for agents that open them with tools of their own. */
export function screenshotSuccess(capture: Capture): CallToolResult {
  // Each image needs a `path` here, although the schema lets it be absent: pathToFileURL throws on
  // undefined.
  const images = capture.images.map(withoutData);
  const lines = images.map(({ view, path }) => `${view}: ${path}`);
  const text = `${capturedViews(capture)} Open each local image with your image-viewing tool:\n${lines.join('\n')}`;
  return {
    content: [
      { type: 'text', text },
      ...images.map(({ view, path, mimeType }) => ({
        type: 'resource_link' as const,
        uri: pathToFileURL(path!).href,
        name: `${view} screenshot`,
        mimeType,
      })),
    ],
    structuredContent: { ...capture, images },
  };
}

/** Holds the images themselves. */
export function inlineScreenshots(capture: Capture): CallToolResult {
  // An image without `dataUrl` gets no image block, but the caption and the structured part still
  // name it. The protocol wants bare base64, so "data:image/png;base64,AAAA" is sent as "AAAA".
  const images = capture.images.map(withoutData);
  return {
    content: [
      { type: 'text', text: capturedViews(capture) },
      ...capture.images.flatMap(({ dataUrl, mimeType }) =>
        dataUrl === undefined
          ? []
          : [{ type: 'image' as const, mimeType, data: dataUrl.slice(dataUrl.indexOf(',') + 1) }],
      ),
    ],
    structuredContent: { ...capture, images },
  };
}

function withoutData(image: Capture['images'][number]) {
  const { dataUrl: _, ...told } = image;
  return told;
}

function capturedViews({ images, message }: Capture): string {
  // `angle` and `message` are not in the schema, which lets unknown fields through, hence the type
  // checks. Views "front" with angle "left" and "top" without one give "Captured front (left),
  // top."
  const names = images.map(({ view, angle }) =>
    typeof angle === 'string' ? `${view} (${angle})` : view,
  );
  const said = typeof message === 'string' ? ` ${message}` : '';
  return `Captured ${names.join(', ')}.${said}`;
}

function cut(text: string): string {
  // A text of 8000 characters stays as it is; one of 8001 keeps its first 8000 and gets the
  // ellipsis.
  return text.length > MAX_DETAIL_CHARACTERS ? `${text.slice(0, MAX_DETAIL_CHARACTERS)}…` : text;
}
