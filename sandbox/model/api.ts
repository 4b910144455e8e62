/** The language-model vendor: its Messages API, its list of models and its token exchange. */
import { type Context, Hono } from 'hono';
import { HTTPException } from 'hono/http-exception';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import type { StandInContext } from '#sandbox/frame/stand-in';
import { randomToken } from '#sandbox/network/crypto';
import { AI_API_URL } from '#shared/addresses';
import { isPositiveInteger, type JsonRecord, record, records, text } from '#shared/values';
import { ANSWERS } from './answers';
import { cachedUsage, cacheMarks, faultOf, tokensIn } from './conversation';
import { bearerOf, exchangeAssertion, type Federation, federationState, validClaim } from './federation';
import { type Answering, Blocks, type Prompt, promptOf } from './prompt';

const API_VERSION = '2023-06-01';
const MODELS = ['claude-fable-5-1', 'claude-opus-5-5', 'claude-sonnet-5-5', 'claude-haiku-4-5'];
/** Small, so that every check of the list has to turn a page. */
const MODELS_PER_PAGE = 3;
const SAMPLING_PARAMS = ['temperature', 'top_p', 'top_k'];
const TOKENS_PER_FILE = 1600;
const CALLS_KEPT = 500;

/** A request that the model answered. */
interface ModelCall {
  /** The name of the answer that was given. */
  name: string;
  model: string;
  /** The company of the federated token; null for a key. */
  company: string | null;
  prompt: Prompt;
}

function fail(status: ContentfulStatusCode, type: string, message: string, headers?: Record<string, string>): never {
  const res = Response.json({ type: 'error', error: { type, message } }, { status, headers });
  throw new HTTPException(status, { res });
}

function asBlocks(answer: unknown): Blocks {
  if (answer instanceof Blocks) return answer;
  return new Blocks([{ type: 'text', text: typeof answer === 'string' ? answer : JSON.stringify(answer) }]);
}

class ModelApi {
  /** The one key that is accepted. */
  readonly apiKey = 'sk-ant-sandbox';
  readonly calls: ModelCall[] = [];
  readonly federation: Federation;
  readonly #cache = new Set<string>();
  readonly #offered = new Set(MODELS);
  readonly #scripted = new Map<string, Answering>();
  readonly #refused: { model: string; param: string }[] = [];
  readonly #busy = new Map<string, { times: number; retryAfter: string }>();

  constructor(federation: Federation) {
    this.federation = federation;
  }

  /** Replaces the answer of that name from now on. */
  script(name: string, answer: Answering): void {
    if (!ANSWERS.some((known) => known.name === name)) throw new Error(`The model has no answer named "${name}".`);
    this.#scripted.set(name, answer);
  }

  retire(model: string): void {
    this.#offered.delete(model);
  }

  refuseParam(model: string, param: string): void {
    this.#refused.push({ model, param });
  }

  /** The model's next requests are answered with a 429. */
  busy(model: string, times = 1, retryAfter = '1'): void {
    this.#busy.set(model, { times, retryAfter });
  }

  routes(): Hono {
    return new Hono()
      .post('/v1/oauth/token', async (c) => exchangeAssertion(this.federation, await c.req.json()))
      .get('/v1/models', (c) => {
        this.#authenticate(c);
        return c.json(this.#modelsAfter(c.req.query('after_id')));
      })
      .post('/v1/messages', async (c) => {
        const body = record(await c.req.json());
        const company = this.#authenticate(c);
        const fault = faultOf(body, c.req.header('anthropic-beta') ?? '');
        if (fault) fail(400, 'invalid_request_error', fault);
        return c.json(await this.#message(body, company));
      });
  }

  /** Answers the token's company, or null for the key. */
  #authenticate({ req }: Context): string | null {
    if (req.header('anthropic-version') !== API_VERSION) {
      fail(400, 'invalid_request_error', 'anthropic-version: header is required');
    }
    if (req.header('x-api-key') === this.apiKey) return null;
    const claim = validClaim(this.federation.tokens, bearerOf(req.header('authorization')));
    return claim?.company ?? fail(401, 'authentication_error', 'Invalid authentication credentials');
  }

  #modelsAfter(afterId = ''): JsonRecord {
    const ids = [...this.#offered];
    const rest = ids.slice(ids.indexOf(afterId) + 1);
    const page = rest.slice(0, MODELS_PER_PAGE);
    const data = page.map((id) => ({ type: 'model', id }));
    return { data, has_more: rest.length > page.length, last_id: page.at(-1) ?? null };
  }

  #admit(model: string, body: JsonRecord): void {
    if (!this.#offered.has(model)) fail(404, 'not_found_error', `model: ${model}`);
    const busy = this.#busy.get(model);
    if (busy && busy.times-- > 0) fail(429, 'rate_limit_error', 'Rate limited', { 'retry-after': busy.retryAfter });
    if (!isPositiveInteger(body.max_tokens)) fail(400, 'invalid_request_error', 'max_tokens: Field required');
    if (records(body.messages).length === 0) fail(400, 'invalid_request_error', 'messages: at least one is required');
    const refused = [
      ...(model.includes('haiku') ? [] : SAMPLING_PARAMS),
      ...this.#refused.filter((each) => each.model === model).map((each) => each.param),
    ].find((param) => param in body || param in record(body.output_config));
    if (refused) fail(400, 'invalid_request_error', `${refused}: not supported for this model`);
  }

  async #message(body: JsonRecord, company: string | null): Promise<JsonRecord> {
    const model = text(body.model);
    this.#admit(model, body);
    const prompt = promptOf(body);
    const known = ANSWERS.find((answer) => answer.matches(prompt));
    if (!known)
      throw new Error(`No answer in sandbox/model/answers fits: ${(prompt.system || prompt.text).slice(0, 120)}`);
    if (this.calls.push({ name: known.name, model, company, prompt }) > CALLS_KEPT) this.calls.shift();

    const { content, stopReason } = asBlocks(await (this.#scripted.get(known.name) ?? known.answer)(prompt));
    const usage = {
      input_tokens: tokensIn(prompt.system + prompt.text) + prompt.files.length * TOKENS_PER_FILE,
      ...(cacheMarks(body) > 0 && cachedUsage(body, this.#cache)),
      output_tokens: tokensIn(JSON.stringify(content)),
    };
    return {
      id: `msg_${randomToken()}`,
      type: 'message',
      role: 'assistant',
      model,
      content,
      stop_reason: stopReason,
      usage,
    };
  }
}

export function modelStandIn({ keep }: StandInContext) {
  const api = new ModelApi(federationState(keep));
  return { hosts: [new URL(AI_API_URL).hostname], routes: api.routes(), handle: api };
}
