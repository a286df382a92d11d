import { isPlainRecord, messageOf } from '@zorlen/core';
import * as z from 'zod';
import { projectIdSchema } from './identity.ts';

export const projectManifestPath = 'qiv.json';
export const projectManifestMaxBytes = 256 * 1024;
export const projectManifestSchemaUrl = 'urn:zorlen:project-manifest:2';
/** The form that still carried the project's id. */
export const legacyManifestSchemaUrl = 'urn:zorlen:project-manifest:1';

const text = (maximum: number): z.ZodString => z.string().max(maximum);

const manifestMembers = {
  name: text(200),
  description: text(10_000).optional(),
  tags: z.array(text(100)).max(100).optional(),
  assets: z
    .strictObject({
      main: z.strictObject({
        /** Below the project's folder; empty while there is no main entry. */
        entryPath: text(1024),
        thumbnail: text(1024).optional(),
      }),
    })
    .optional(),
  /** Chats travel with the project unless this is false. */
  syncChats: z.boolean().optional(),
  /** Large exports travel with the project only if this is true. */
  syncLargeExports: z.boolean().optional(),
};

export const projectManifestSchema = z.strictObject({
  $schema: z.literal(projectManifestSchemaUrl),
  ...manifestMembers,
});
const legacyManifestSchema = z.strictObject({
  $schema: z.literal(legacyManifestSchemaUrl),
  id: projectIdSchema,
  ...manifestMembers,
});

export type ProjectManifest = z.infer<typeof projectManifestSchema>;

/** Why manifest bytes were refused. The file itself always stays as it is. */
export type ProjectManifestIssue =
  | { code: 'manifest-unreadable'; message: string }
  | { code: 'manifest-missing' }
  | { code: 'manifest-too-large'; maxBytes: number }
  | { code: 'manifest-invalid-json'; message: string }
  | { code: 'manifest-unknown-schema'; found?: unknown; supported: string }
  | { code: 'manifest-invalid'; issues: { path: (string | number)[]; message: string }[] };

type Refused = { success: false; issue: ProjectManifestIssue };
type Read<Data> = { success: true; data: Data } | Refused;

/** Reads a manifest's bytes up to the point where its schema is known to be the expected one. */
export function decodeProjectManifestBytes(
  bytes: Uint8Array,
  expectedSchemaUrl: string = projectManifestSchemaUrl,
): { success: true; input: unknown } | Refused {
  if (bytes.length > projectManifestMaxBytes) {
    return refused({ code: 'manifest-too-large', maxBytes: projectManifestMaxBytes });
  }
  let input: unknown;
  try {
    input = JSON.parse(new TextDecoder().decode(bytes));
  } catch (error) {
    return refused({ code: 'manifest-invalid-json', message: messageOf(error) });
  }
  const found = isPlainRecord(input) ? input['$schema'] : undefined;
  if (found !== expectedSchemaUrl) {
    return refused({
      code: 'manifest-unknown-schema',
      ...(found === undefined ? {} : { found }),
      supported: projectManifestSchemaUrl,
    });
  }
  return { success: true, input };
}

export function parseProjectManifestBytes(bytes: Uint8Array): Read<ProjectManifest> {
  const decoded = decodeProjectManifestBytes(bytes);
  return decoded.success ? checked(projectManifestSchema, decoded.input) : decoded;
}

/** Turns the older form into a manifest of today and the project's id, which now has a file of its own. */
export function convertLegacyProjectManifestBytes(
  bytes: Uint8Array,
): Read<{ projectId: string; manifest: ProjectManifest }> {
  const decoded = decodeProjectManifestBytes(bytes, legacyManifestSchemaUrl);
  if (!decoded.success) return decoded;
  const legacy = checked(legacyManifestSchema, decoded.input);
  if (!legacy.success) return legacy;
  const { id: projectId, ...members } = legacy.data;
  const manifest = { ...members, $schema: projectManifestSchemaUrl } as const;
  return { success: true, data: { projectId, manifest } };
}

/** The lines that explain an issue to people and to the agent. */
export function describeProjectManifestIssue(issue: ProjectManifestIssue): string[] {
  switch (issue.code) {
    case 'manifest-unreadable':
      return [`qiv.json could not be read: ${issue.message}`];
    case 'manifest-missing':
      return ['qiv.json is missing.'];
    case 'manifest-too-large':
      return [`qiv.json is larger than ${issue.maxBytes} bytes.`];
    case 'manifest-invalid-json':
      return [`qiv.json is not valid JSON: ${issue.message}`];
    case 'manifest-unknown-schema':
      return issue.found === undefined
        ? [`$schema is missing; expected ${issue.supported}.`]
        : [`$schema ${JSON.stringify(issue.found)} is not supported by this version of Qiv.`];
    case 'manifest-invalid':
      if (issue.issues.length === 0) return ['qiv.json is not a JSON object.'];
      return issue.issues.map(({ path, message }) =>
        path.length === 0 ? message : `${path.join('.')}: ${message}`,
      );
  }
}

/** Why these bytes may not replace the manifest, or nothing when they may. */
export function checkProjectManifestReplacement(bytes: Uint8Array): string | undefined {
  const read = parseProjectManifestBytes(bytes);
  if (read.success) return undefined;
  return [
    'qiv.json must stay a valid Qiv project manifest.',
    ...describeProjectManifestIssue(read.issue),
    'It holds only $schema, name, description, tags, assets.main (entryPath, optional thumbnail), syncChats and syncLargeExports. Other source files need no manifest entry.',
  ].join('\n');
}

function refused(issue: ProjectManifestIssue): Refused {
  return { success: false, issue };
}

function checked<Data>(schema: z.ZodType<Data>, input: unknown): Read<Data> {
  const { data, error } = schema.safeParse(input);
  if (error === undefined) return { success: true, data: data as Data };
  return refused({
    code: 'manifest-invalid',
    issues: error.issues.map(({ path, message }) => ({
      path: path.map((part) => (typeof part === 'symbol' ? String(part) : part)),
      message,
    })),
  });
}
