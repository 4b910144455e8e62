/** What the routes of the portal's client API share. */
import type { Context, Hono } from 'hono';
import { HTTPException } from 'hono/http-exception';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { type JsonRecord, parseJson, record } from '#shared/values';
import type { Holder } from './holder';

/**
 * What handlers may read from context.var. They use holder without a check, so it must be set
 * before they run.
 */
export interface SignedIn {
  Variables: { holder: Holder; session: string };
}

export type Api = Hono<SignedIn>;
export type ApiContext = Context<SignedIn>;

/**
 * Throws, and its never type lets callers use it inside an expression, as in value ?? refuse(...).
 */
export function refuse(status: ContentfulStatusCode, code: string, message: string, more: JsonRecord = {}): never {
  throw new HTTPException(status, { res: Response.json({ code, message, ...more }, { status }) });
}

/**
 * Refuses undefined and null alone, so a balance of 0 passes as found.
 */
export function found<Value>(value: Value | undefined, what: string): Value {
  return value ?? refuse(404, 'NOT_FOUND', `${what} not found`);
}

/**
 * The header must be exactly application/json; with a charset added it is refused with 415.
 */
export async function bodyOf({ req }: ApiContext): Promise<JsonRecord> {
  if (req.header('content-type') !== 'application/json') refuse(415, 'MEDIA_TYPE', 'The body must be JSON');
  return record(parseJson(await req.text()));
}

/**
 * The amount goes out as a string: 12.5 becomes "12.50".
 */
export function money(amount: number, currency: string) {
  return { amount: amount.toFixed(2), currency_code: currency };
}
