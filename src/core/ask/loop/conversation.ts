/** One question's exchange with the model: it looks at the records through tools until it calls `answer`. */
import { isAiAuthWords } from '#core/ai/errors';
import { type ContentBlock, type RawAnswer, runMessagesRaw } from '#core/ai/messages';
import { listFor, modelsFor, noteServed } from '#core/ai/models';
import { modelWords, tokensOf, usdOf } from '#core/ai/models/catalogue';
import { NOT_SET_UP } from '#shared/ask-words';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { type JsonRecord, numberOrNull, record, text } from '#shared/values';
import type { AskErrorCode } from '../answer/record';
import { TOOLS } from '../tools/definitions';
import { RULES } from './rules';

/**
 * Calls to the model for one question. The results sent after the fifth reply carry LAST_LOOK, so
 * the sixth call is the last chance to use `answer`.
 */
const MAX_ROUNDS = 6;
const MAX_TOKENS = 16_000;
/**
 * Compared with the input of all calls added up, cached tokens included, so a long history counts
 * again at each round. It is checked after a reply, so the sum can pass it, and one more call
 * still follows.
 */
const MAX_INPUT_TOKENS = 400_000;
const EFFORT = 'medium';
const FALLBACK_BETA = 'server-side-fallback-2026-07-01';
const CALL_TIMEOUT_MS = 120 * SECOND_MS;
const CACHED = { cache_control: { type: 'ephemeral' } };
const LAST_LOOK = 'That was the last look at the records: call the answer tool now with what you have.';
const UNFINISHED = 'I could not finish reading for that question — try asking for a shorter period or one category.';

/** A failure for which there is a sentence of its own. */
export class AskRefusal extends Error {
  override readonly name = 'AskRefusal';
  readonly code: AskErrorCode;

  constructor(code: AskErrorCode, sentence: string) {
    super(sentence);
    this.code = code;
  }
}

interface Turn {
  role: 'user' | 'assistant';
  content: ContentBlock[];
}

type RunTool = (name: string, input: unknown) => Promise<{ content: string; isError: boolean }>;

/**
 * Order matters here: a message with authorisation words is shown as it came, whatever the status.
 * After that, 401 and 403 mean no set-up, 0, 429 and 500 upwards ask for patience, and the rest,
 * such as a 400, ask for other wording.
 */
function refusalOf(status: number, message: string): AskRefusal {
  const isDenied = status === 401 || status === 403;
  if (isAiAuthWords(message)) return new AskRefusal(isDenied ? 'not-set-up' : 'failed', message);
  if (isDenied) return new AskRefusal('not-set-up', NOT_SET_UP);
  if (status === 0 || status === 429 || status >= 500) {
    return new AskRefusal('failed', 'Tolvik could not reach its reader just now — try again in a minute.');
  }
  return new AskRefusal('failed', 'Tolvik could not answer that — try asking it another way.');
}

/** When the vendor changed models midway, only the text of the first model's part still counts. */
function keptContent(content: ContentBlock[]): ContentBlock[] {
  // With no change the index is -1, so every block passes. For text, tool_use, fallback, text,
  // tool_use it is 2, and blocks 0, 3 and 4 remain. The first model's tool call goes, so it is
  // neither run nor sent back without a result.
  const change = content.findLastIndex(({ type }) => type === 'fallback');
  return content.filter(({ type }, index) => index > change || (index < change && type === 'text'));
}

function withCacheMark(turns: readonly Turn[]): Turn[] {
  const lastTurn = turns.at(-1);
  const lastBlock = lastTurn?.content.at(-1);
  if (!lastTurn || !lastBlock) return [...turns];
  // Works on copies, so the stored turns stay unmarked and each request has the mark on its newest
  // block alone. Marking the turns themselves would pile up one more mark each round.
  return turns.with(-1, { ...lastTurn, content: lastTurn.content.with(-1, { ...lastBlock, ...CACHED }) });
}

export class Conversation {
  /** What all calls have cost. */
  usd = 0;
  readonly #tokens = { in: 0, out: 0, cw: 0, cr: 0 };
  readonly #system: JsonRecord[];
  /**
   * Starts with the question and grows by two at a time, a reply and its tool results, so it
   * always ends on a user turn. A length of 1 therefore means that no tool round has been
   * completed, which `#nextReply` and `#adaptTo` rely on.
   */
  readonly #turns: Turn[];
  /** The model in use, then those that may take its place. */
  readonly #models = modelsFor('ask');
  /**
   * Once off it stays off for the rest of the conversation.
   */
  #withFallbacks = true;

  constructor(facts: string, userText: string) {
    // The mark sits on the last system block because a cached prefix reaches up to the marked
    // block, and so takes in the rules too.
    this.#system = [
      { type: 'text', text: RULES },
      { type: 'text', text: `FACTS\n${facts}`, ...CACHED },
    ];
    this.#turns = [{ role: 'user', content: [{ type: 'text', text: userText }] }];
  }

  usage(): JsonRecord {
    return {
      input_tokens: this.#tokens.in,
      output_tokens: this.#tokens.out,
      cache_creation_input_tokens: this.#tokens.cw,
      cache_read_input_tokens: this.#tokens.cr,
      model: this.#models[0],
      rounds: this.#turns.length,
    };
  }

  /** Answers the input of the model's `answer` call or, when it made none, its last words in that form. */
  async hold(runTool: RunTool): Promise<unknown> {
    let lastText = '';
    for (let callsLeft = MAX_ROUNDS - 1; callsLeft >= 0; callsLeft--) {
      const content = await this.#nextReply();
      const written = content.flatMap((block) => (block.type === 'text' ? text(block.text) : []));
      // A reply of tool calls alone keeps the words of an earlier one, so there may still be
      // something to show if the rounds run out.
      lastText = written.join('\n').trim() || lastText;
      const uses = content.filter(({ type }) => type === 'tool_use');
      const final = uses.find(({ name }) => name === 'answer');
      // An `answer` call ends the exchange at once. Other tools asked for in the same reply are
      // not run.
      if (final) return final.input;
      if (uses.length === 0) break;

      const results: ContentBlock[] = [];
      // Each tool_use needs a tool_result with its id in the next user turn, or the API rejects
      // the request. The tools run one after another, in the order asked.
      for (const { id, name, input } of uses) {
        const { content: result, isError } = await runTool(text(name), input);
        results.push({ type: 'tool_result', tool_use_id: id, content: result, ...(isError && { is_error: true }) });
      }
      const { in: fresh, cw, cr } = this.#tokens;
      // Past the limit, one call remains. If the second reply reaches it, callsLeft falls from 4
      // to 1, LAST_LOOK is added below, and the third call is the last.
      if (fresh + cw + cr >= MAX_INPUT_TOKENS) callsLeft = Math.min(callsLeft, 1);
      // The text follows the results because the API wants tool_result blocks first in a user
      // turn.
      if (callsLeft <= 1) results.push({ type: 'text', text: LAST_LOOK });
      this.#turns.push({ role: 'assistant', content }, { role: 'user', content: results });
    }
    return { blocks: [{ type: 'text', text: lastText || UNFINISHED }] };
  }

  async #nextReply(): Promise<ContentBlock[]> {
    const { usage, requestedModel, stop_reason, content } = await this.#call();
    const tokens = tokensOf(usage);
    for (const kind of ['in', 'out', 'cw', 'cr'] as const) this.#tokens[kind] += tokens[kind];
    this.usd += usdOf(requestedModel, usage);
    // Done for the first reply only. With an empty list `best` falls back to the requested model,
    // and no reason is noted.
    if (this.#turns.length === 1) {
      const [best = requestedModel] = listFor('ask');
      const why = best === requestedModel ? null : `${modelWords(best)} is not available to this company’s key`;
      noteServed('ask', requestedModel, why);
    }
    if (stop_reason === 'refusal') throw new AskRefusal('failed', 'Tolvik cannot answer that one.');
    return keptContent(content);
  }

  async #call(): Promise<RawAnswer> {
    // The loop ends because each retry uses something up: the fallbacks are dropped once, and the
    // list of models only gets shorter.
    for (;;) {
      try {
        // The await keeps a rejection inside this try. Returned bare, the promise would skip the
        // catch and no retry would happen.
        return await this.#send();
      } catch (error) {
        const status = numberOrNull(record(error).status);
        // An error without a status did not come as an HTTP answer, so it goes on unchanged and no
        // AskRefusal is made of it.
        if (status === null) throw error;
        if (!this.#adaptTo(status, errorText(error))) throw refusalOf(status, errorText(error));
      }
    }
  }

  /** Whether the same call is worth making again. A model is changed only before it has written a turn. */
  #adaptTo(status: number, message: string): boolean {
    const isModelGone = status === 404 || (status === 400 && /model/i.test(message));
    const refusesFallbacks = this.#withFallbacks && status === 400 && /fallback|beta/i.test(message);
    // Fallbacks are given up first: a 400 that mentions both a model and a fallback keeps the
    // model and resends without them. With two models, a 404 on the first moves to the second, and
    // a 404 on that one returns false.
    if (!refusesFallbacks) {
      if (!isModelGone || this.#turns.length > 1 || this.#models.length < 2) return false;
      this.#models.shift();
    }
    this.#withFallbacks = false;
    return true;
  }

  #send(): Promise<RawAnswer> {
    const body = {
      model: this.#models[0],
      max_tokens: MAX_TOKENS,
      system: this.#system,
      tools: TOOLS,
      tool_choice: { type: 'auto' },
      messages: withCacheMark(this.#turns),
      output_config: { effort: EFFORT },
      ...(this.#withFallbacks && { fallbacks: 'default' }),
    };
    // The beta header and the `fallbacks` field go by the same flag, so neither is sent without
    // the other.
    const betas = this.#withFallbacks ? [FALLBACK_BETA] : [];
    return runMessagesRaw(body, { betas, timeoutMs: CALL_TIMEOUT_MS, task: 'ask', sticky: true });
  }
}
