/** The vendor's rules for a request that carries a conversation, and how it counts one. */
import { createHash } from 'node:crypto';
import { imageDimensionsFromData } from 'image-dimensions';
import { sumBy } from '#shared/collections';
import { isPresent, type JsonRecord, record, records, text } from '#shared/values';

/**
 * Judges a request body as the vendor would, and splits its tokens into read, created and plain
 * input. Both jobs flatten the body through blocksOf, so marks, images and cached prefixes come
 * from one sequence of blocks. faultOf reports the first fault it meets and touches no cache;
 * cachedUsage reads and extends the Set that its caller passes in, which carries the cache from
 * one request to the next.
 */
const MAX_CACHE_MARKS = 4;
const CHARACTERS_PER_TOKEN = 4;
const MAX_IMAGE_CHARACTERS = 5 * 1024 * 1024;
const MAX_IMAGE_EDGE = 8000;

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
      // Only the very next turn can answer: a result two turns later does not count, and a call in
      // the last turn is unanswered.
      const answered = records(turns[index + 1]?.content).map((block) => block.tool_use_id);
      return records(turn.content).filter((block) => block.type === 'tool_use' && !answered.includes(block.id));
    })
    .at(0);
}

function imageFault(source: JsonRecord): string | null {
  const data = text(source.data);
  // Measured on the base64 text, not the decoded bytes: the limit of 5,242,880 characters holds
  // 3,932,160 bytes of image.
  if (data.length > MAX_IMAGE_CHARACTERS) {
    return `image exceeds 5 MB maximum: ${data.length} bytes > ${MAX_IMAGE_CHARACTERS} bytes`;
  }
  const { width = 0, height = 0, type } = imageDimensionsFromData(Buffer.from(data, 'base64')) ?? {};
  if (type && source.media_type !== `image/${type}`) {
    return `The image was specified using the ${source.media_type} media type, but the image appears to be a image/${type} image`;
  }
  return Math.max(width, height) > MAX_IMAGE_EDGE
    ? `At least one of the image dimensions exceed max allowed size: ${MAX_IMAGE_EDGE} pixels`
    : null;
}

/** Why the vendor would refuse the request; null when it would not. */
export function faultOf(body: JsonRecord, betas: string): string | null {
  const unanswered = unansweredToolUse(records(body.messages));
  if (unanswered) return `tool_use ids were found without tool_result blocks immediately after: ${unanswered.id}`;
  if (cacheMarks(body) > MAX_CACHE_MARKS)
    return `A maximum of ${MAX_CACHE_MARKS} blocks with cache_control may be provided`;
  const images = blocksOf(body).filter(({ type }) => type === 'image');
  const refusedImage = images.map(({ source }) => imageFault(record(source))).find(isPresent);
  if (refusedImage) return refusedImage;
  return 'fallbacks' in body && !betas.includes('server-side-fallback')
    ? 'fallbacks: Extra inputs are not permitted'
    : null;
}

/** What stands before a mark is written to the cache, and read from it by a request that begins the same. */
export function cachedUsage(body: JsonRecord, cache: Set<string>): JsonRecord {
  const hash = createHash('sha256').update(String(body.model));
  // The mark is left out of the hash, so moving it leaves the prefixes unchanged. The hash is
  // copied before each digest, because a digested hash takes no more updates.
  const blocks = blocksOf(body).map(({ cache_control, ...block }) => {
    const written = JSON.stringify(block);
    return {
      tokens: tokensIn(written),
      isMarked: Boolean(cache_control),
      prefix: hash.update(written).copy().digest('hex'),
    };
  });
  const read = blocks.findLastIndex(({ prefix }) => cache.has(prefix)) + 1;
  // With five blocks, a hit up to the second and a mark on the fourth, read is 2 and kept is 4:
  // two blocks read, two created, one plain. The maximum stops blocks from counting twice when the
  // hit reaches past the last mark.
  const kept = Math.max(read, blocks.findLastIndex(({ isMarked }) => isMarked) + 1);
  // Must follow the lookup, or the request would find its own marks and count them as read.
  for (const { isMarked, prefix } of blocks) if (isMarked) cache.add(prefix);
  const tokensOf = (from: number, to?: number) => sumBy(blocks.slice(from, to), ({ tokens }) => tokens);
  return {
    cache_read_input_tokens: tokensOf(0, read),
    cache_creation_input_tokens: tokensOf(read, kept),
    input_tokens: tokensOf(kept),
  };
}
