/** A Messages request as the stand-in's answers see it. */
import { type JsonRecord, record, records, text } from '#shared/values';
import { readingInside, type SampleReading } from './samples/reading';

export interface PromptFile {
  mediaType: string;
  bytes: Buffer;
  /** What the file says, when it is one of the sandbox's samples. */
  reading: SampleReading | null;
}

export interface Prompt {
  system: string;
  /** The text of the last user message. */
  text: string;
  /** The files of the last user message. */
  files: PromptFile[];
  body: JsonRecord;
}

/** An answer of whole content blocks, for tool use or a web search. */
export class Blocks {
  readonly content: JsonRecord[];
  readonly stopReason: string;

  constructor(content: JsonRecord[], stopReason = 'end_turn') {
    this.content = content;
    this.stopReason = stopReason;
  }
}

/** An answer in JSON that rests on one page which a web search found. */
export function citing(page: { url: string; title: string }, answer: JsonRecord): Blocks {
  return new Blocks([
    { type: 'web_search_tool_result', content: [{ type: 'web_search_result', ...page }] },
    { type: 'text', text: JSON.stringify(answer), citations: [{ type: 'web_search_result_location', ...page }] },
  ]);
}

/** Answers a text, `Blocks`, or any other value, which is written out as JSON. */
export type Answering = (prompt: Prompt) => unknown;

/** What the model says to one of the app's prompts. */
export interface ModelAnswer {
  name: string;
  matches(prompt: Prompt): boolean;
  answer: Answering;
}

function textOf(content: unknown): string {
  if (typeof content === 'string') return content;
  return records(content)
    .filter((block) => block.type === 'text')
    .map((block) => text(block.text))
    .join('\n');
}

function fileOf(block: JsonRecord): PromptFile {
  const source = record(block.source);
  const bytes = Buffer.from(text(source.data), 'base64');
  return { mediaType: text(source.media_type), bytes, reading: readingInside(bytes) };
}

export function promptOf(body: JsonRecord): Prompt {
  const content = records(body.messages).findLast((message) => message.role === 'user')?.content;
  const attached = records(content).filter((block) => block.type === 'document' || block.type === 'image');
  return { system: textOf(body.system), text: textOf(content), files: attached.map(fileOf), body };
}
