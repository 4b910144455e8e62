import { HTTPException } from 'hono/http-exception';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import type { JsonRecord } from '#shared/values';

interface Details {
  /** The answer's `data`. */
  data?: unknown;
  /** Further members of `error`, and of `error.innererror` beside the code. */
  error?: JsonRecord;
  inner?: JsonRecord;
  /** Further members beside `data` and `error`. */
  top?: JsonRecord;
}

/** Ends the request with the service's error answer. `code` is the answer code, or null where there is none. */
export function refuse(
  status: ContentfulStatusCode,
  code: number | null,
  message: string,
  details: Details = {},
): never {
  const error = { message, ...details.error, innererror: { code, ...details.inner } };
  const body = { message, data: details.data ?? null, error, ...details.top };
  throw new HTTPException(status, { res: Response.json(body, { status }) });
}

/** A member that the request must carry, as a text that is not empty. */
export function requiredText(body: JsonRecord, name: string): string {
  const value = body[name];
  return typeof value === 'string' && value ? value : refuse(422, null, `The ${name} field is required.`);
}
