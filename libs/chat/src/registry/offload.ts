import { isPlainRecord, type JsonValue } from '@zorlen/core';
import type { ToolFileSystem } from '@zorlen/filesystem';
import { writeArtifactSet } from '../artifacts/write-artifact-set.ts';
import {
  agentToolNamed,
  toolNames,
  type ToolInvocation,
  type ToolResult,
} from '../contract/index.ts';
import { shortenPage, type FilePage } from '../rpc/handlers/file-page.ts';
import { previewOf } from './preview.ts';
import { renderForReading } from './render-for-reading.ts';

type Invoke = (invocation: ToolInvocation) => Promise<ToolResult>;

/** Characters of JSON, which are some 8,000 tokens. */
const resultLimit = 32_000;

/** Characters. With less of a file, a model would have to ask too often. */
const LEAST_PAGE = 2000;

const image = /"data:image\//;

/**
 * Keeps results that are too long for the model's context in a file of the project, and answers with their beginning
 * in place of them.
 */
export function withResultOffload(
  invoke: Invoke,
  fileSystemFor: (signal: AbortSignal) => Pick<ToolFileSystem, 'writeBinaryFile'>,
): Invoke {
  return async (invocation) => {
    const result = await invoke(invocation);
    const { toolCallId, toolName, signal, resultBudget } = invocation;
    if (toolName === toolNames.readFile && !result.isError && resultBudget) {
      const content = shorterPage(result.content, resultBudget.left);
      resultBudget.charge(JSON.stringify(content).length);
      return { ...result, content };
    }
    const text = JSON.stringify(result.content);
    if (result.isError || isNeverOffloaded(toolName) || image.test(text)) {
      resultBudget?.charge(text.length);
      return result;
    }
    if (text.length <= resultLimit && (resultBudget?.admit(text.length) ?? true)) return result;

    const references = await writeArtifactSet(
      {
        toolCallId,
        targetFile: 'tool-result',
        format: 'txt',
        files: [
          {
            name: 'result.txt',
            mimeType: 'text/plain',
            bytes: new TextEncoder().encode(renderForReading(result.content)),
          },
        ],
      },
      fileSystemFor(signal),
    );
    const content = references
      ? shortened(result.content, references[0]!.artifactPath, text.length)
      : result.content;
    resultBudget?.charge(JSON.stringify(content).length);
    return { ...result, content };
  };
}

/** Files come in pages, and their rest can be read next. Each page leaves room for others beside it. */
function shorterPage(content: JsonValue, left: number): JsonValue {
  const page = content as unknown as FilePage;
  return shortenPage(page, Math.max(LEAST_PAGE, Math.floor(left / 2))) as unknown as JsonValue;
}

function isNeverOffloaded(toolName: string): boolean {
  if (toolName === toolNames.readFile) return true; // comes in pages already
  // People are shown the texts before and after, and the model only how many lines have changed.
  return agentToolNamed(toolName)?.effect === 'file';
}

function shortened(content: JsonValue, path: string, characters: number): JsonValue {
  const preview = previewOf(content, path);
  return isPlainRecord(preview) ? { ...preview, offloadedTo: { path, characters } } : preview;
}
