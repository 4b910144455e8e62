/**
 * A maintenance page, a proxy or a harbour's Wi-Fi sign-in answers with status 200 in a service's place. That is no
 * answer: read as an empty one, it would say that a payment was made or that a list has nothing in it.
 */
import { parseJson } from '#shared/values';

const STRAY_PAGE = 'a web page came in place of the answer';

/** Whether a body that reports success is neither JSON nor empty. `parsed` is what `parseJson` made of it. */
export function isStrayText(status: number, body: string, parsed: unknown): boolean {
  return status < 400 && parsed === null && !['', 'null'].includes(body.trim());
}

/** The body of a service that answers in JSON; null when it has none. Throws for a success in any other form. */
export function jsonAnswer(status: number, body: string): unknown {
  const parsed = parseJson(body);
  if (isStrayText(status, body, parsed)) throw new Error(STRAY_PAGE);
  return parsed;
}

/** The type alone does not tell: some servers give it to everything that they send. */
export function isWebPage({ ok, headers }: Pick<Response, 'ok' | 'headers'>, body: string | Buffer): boolean {
  return ok && /html/i.test(headers.get('content-type') ?? '') && /^\s*</.test(body.slice(0, 1024).toString());
}

/** For an answer that need not be JSON: a file, or a plain word that an upload arrived. */
export function refuseWebPage(response: Pick<Response, 'ok' | 'headers'>, body: string | Buffer): void {
  if (isWebPage(response, body)) throw new Error(STRAY_PAGE);
}
