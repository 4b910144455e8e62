/** The vendor's rules for a request that carries a conversation, and how it counts one. */
import { createHash } from 'node:crypto';
import { sumBy } from '#shared/collections';
import { type JsonRecord, records } from '#shared/values';

const MAX_CACHE_MARKS = 4;
const CHARACTERS_PER_TOKEN = 4;

export function tokensIn(content: string): number {
  return Math.ceil(content.length / CHARACTERS_PER_TOKEN);
}

/** In the order in which they are cached. */
function blocksOf(body: JsonRecord): JsonRecord[] {
  return [
    ...records(body.tools),
    ...records(body.system),
    ...records(body.messages).flatMap((turn) => records(turn.content)),
  ];
}

export function cacheMarks(body: JsonRecord): number {
  return blocksOf(body).filter((block) => block.cache_control).length;
}

function unansweredToolUse(turns: JsonRecord[]): JsonRecord | undefined {
  return turns
    .flatMap((turn, index) => {
      const answered = records(turns[index + 1]?.content).map((block) => block.tool_use_id);
      return records(turn.content).filter((block) => block.type === 'tool_use' && !answered.includes(block.id));
    })
    .at(0);
}

/** Why the vendor would refuse the request; null when it would not. */
export function faultOf(body: JsonRecord, betas: string): string | null {
  const unanswered = unansweredToolUse(records(body.messages));
  if (unanswered) return `tool_use ids were found without tool_result blocks immediately after: ${unanswered.id}`;
  if (cacheMarks(body) > MAX_CACHE_MARKS)
    return `A maximum of ${MAX_CACHE_MARKS} blocks with cache_control may be provided`;
  return 'fallbacks' in body && !betas.includes('server-side-fallback')
    ? 'fallbacks: Extra inputs are not permitted'
    : null;
}

/** What stands before a mark is written to the cache, and read from it by a request that begins the same. */
export function cachedUsage(body: JsonRecord, cache: Set<string>): JsonRecord {
  const hash = createHash('sha256').update(String(body.model));
  const blocks = blocksOf(body).map(({ cache_control, ...block }) => {
    const written = JSON.stringify(block);
    return {
      tokens: tokensIn(written),
      isMarked: Boolean(cache_control),
      prefix: hash.update(written).copy().digest('hex'),
    };
  });
  const read = blocks.findLastIndex(({ prefix }) => cache.has(prefix)) + 1;
  const kept = Math.max(read, blocks.findLastIndex(({ isMarked }) => isMarked) + 1);
  for (const { isMarked, prefix } of blocks) if (isMarked) cache.add(prefix);
  const tokensOf = (from: number, to?: number) => sumBy(blocks.slice(from, to), ({ tokens }) => tokens);
  return {
    cache_read_input_tokens: tokensOf(0, read),
    cache_creation_input_tokens: tokensOf(read, kept),
    input_tokens: tokensOf(kept),
  };
}
