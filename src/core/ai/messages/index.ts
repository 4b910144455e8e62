/** The Messages API client. Every call that the core makes to a language model starts here. */
import { readFile } from 'node:fs/promises';
import { credentialFor } from '#core/ai/credentials';
import { ClaudeError } from '#core/ai/errors';
import type { AiTask } from '#core/ai/models/catalogue';
import { jpegOfHeic } from '#core/base/heic';
import { sniffDocMime } from '#core/base/media-types';
import { uniqueBy } from '#shared/collections';
import { errorText } from '#shared/errors';
import { inferMime } from '#shared/mime';
import { type JsonRecord, recordOrNull, records, textOrNull, texts } from '#shared/values';
import { fittingPicture } from './pictures';
import { type SendOptions, sendThroughDoor, used } from './send';

const DEFAULT_MAX_TOKENS = 4096;

const BLOCK_TYPES = new Map([
  ['application/pdf', 'document'],
  ['image/png', 'image'],
  ['image/jpeg', 'image'],
  ['image/webp', 'image'],
  ['image/gif', 'image'],
]);

export interface AttachedFile {
  filePath: string;
  /** For a file whose bytes do not tell. Taken from its extension when absent. */
  mimeType?: string | null;
}

export interface MessageOptions {
  system?: string;
  userText: string;
  documents?: AttachedFile[];
  task?: AiTask;
  /** What the credential is minted for; the task when absent. */
  purpose?: string;
  model?: string;
  maxTokens?: number;
  temperature?: number;
  tools?: JsonRecord[];
  timeoutMs?: number;
}

export interface WebPage {
  url: string;
  title: string | null;
}

export interface RichAnswer {
  text: string;
  /** The pages that the text cites. */
  urls: WebPage[];
  /** The pages that a web search found. */
  searched: WebPage[];
  model: string;
  /** The text ends where it became too long. */
  isCut: boolean;
}

export type ContentBlock = JsonRecord & { type: string };

export interface RawAnswer {
  id: string | null;
  /** As the vendor names it; after a fallback on its side, not the one asked for. */
  model: string | null;
  content: ContentBlock[];
  stop_reason: string | null;
  usage: JsonRecord | null;
  requestedModel: string;
}

/** No model reads the iPhone's own format. */
function readableHeic(bytes: Buffer): Promise<Buffer> {
  return jpegOfHeic(bytes).catch((error) => {
    throw new ClaudeError(errorText(error), 400);
  });
}

export async function documentBlock({ filePath, mimeType }: AttachedFile): Promise<ContentBlock> {
  const read = await readFile(filePath);
  // The vendor refuses a picture that is not what it is said to be.
  const given = sniffDocMime(read) ?? (mimeType || inferMime(filePath));
  const isHeic = given === 'image/heic';
  const file = isHeic
    ? { mediaType: 'image/jpeg', bytes: await readableHeic(read) }
    : { mediaType: given, bytes: read };
  const type = BLOCK_TYPES.get(file.mediaType);
  if (!type) throw new ClaudeError(`Unsupported file type for parsing: ${file.mediaType}`, 400);
  const { mediaType, bytes } = type === 'image' ? await fittingPicture(file) : file;
  return { type, source: { type: 'base64', media_type: mediaType, data: bytes.toString('base64') } };
}

async function bodyOf(options: MessageOptions): Promise<JsonRecord> {
  const { system, userText, documents = [], maxTokens = DEFAULT_MAX_TOKENS, tools, temperature } = options;
  const content = [...(await Promise.all(documents.map(documentBlock))), { type: 'text', text: userText }];
  return {
    max_tokens: maxTokens,
    system,
    messages: [{ role: 'user', content }],
    ...(tools?.length ? { tools } : {}),
    ...(typeof temperature === 'number' ? { temperature } : {}),
  };
}

function blocksOfType(content: unknown, type: string): JsonRecord[] {
  return records(content).filter((block) => block.type === type);
}

function pagesOf(entries: JsonRecord[]): WebPage[] {
  const pages = entries.flatMap(({ url, title }) =>
    typeof url === 'string' && url ? [{ url, title: textOrNull(title) }] : [],
  );
  return uniqueBy(pages, (page) => page.url);
}

export async function runMessageRich(options: MessageOptions): Promise<RichAnswer> {
  const { task, timeoutMs } = options;
  const credential = await credentialFor(options.purpose ?? task);
  const body = await bodyOf(options);
  const { answer, model } = await sendThroughDoor(credential, body, { task, model: options.model, timeoutMs });
  const written = blocksOfType(answer.content, 'text');
  const searches = blocksOfType(answer.content, 'web_search_tool_result');
  return {
    text: texts(written.map((block) => block.text))
      .filter(Boolean)
      .join('\n'),
    urls: pagesOf(written.flatMap((block) => records(block.citations))),
    searched: pagesOf(searches.flatMap((block) => blocksOfType(block.content, 'web_search_result'))),
    model,
    isCut: answer.stop_reason === 'max_tokens',
  };
}

export async function runMessage(options: MessageOptions): Promise<string> {
  return (await runMessageRich(options)).text;
}

/**
 * Sends a body that the caller built, such as a conversation with tool use. Its `model`, if any, is tried first.
 */
export async function runMessagesRaw(
  body: JsonRecord,
  { purpose, ...options }: Omit<SendOptions, 'model'> & { purpose?: string } = {},
): Promise<RawAnswer> {
  const { answer, model } = await sendThroughDoor(await credentialFor(purpose ?? options.task), body, options);
  return {
    id: textOrNull(answer.id),
    model: textOrNull(answer.model),
    content: records(answer.content).filter((block): block is ContentBlock => typeof block.type === 'string'),
    stop_reason: textOrNull(answer.stop_reason),
    usage: recordOrNull(answer.usage),
    requestedModel: model,
  };
}

/** The smallest possible call, to see whether the credential works. */
export function verifyKey(): Promise<string> {
  return runMessage({
    system: 'Respond with exactly the word "ok" — no punctuation, no quotes.',
    userText: 'ping',
    task: 'quick',
    maxTokens: 8,
  });
}

/** Tokens and US dollars used since the app started. A job's cost is their growth while it ran. */
export function tokensUsed(): { input: number; output: number; usd: number } {
  return { ...used() };
}
