/** An archive of issued documents, as a company with the older keys may run one. The app has no address for it built in. */
import { Hono } from 'hono';
import { type JsonRecord, parseJson, record, text } from '#shared/values';
import type { StandInContext } from './frame/stand-in';

const HOST = 'archive.meridian.example';
const TOKEN = 'sandbox-archive-token';

export function archiveStandIn(context: StandInContext) {
  /** By fingerprint, in the order of arrival. */
  const statements = context.keep('archive', () => new Map<string, JsonRecord>());

  const routes = new Hono().post('/statements', async (c) => {
    if (c.req.header('authorization') !== `Bearer ${TOKEN}`) return c.text('Wrong token.', 401);
    const sent = record(parseJson(await c.req.text()));
    if (sent.schema !== 'statement-archive/v1' || !sent.hash || !sent.ref) return c.text('Not a record.', 422);
    statements.set(text(sent.hash), sent);
    return c.json({ ok: true }, 201);
  });

  return { hosts: [HOST], routes, handle: { statements, endpoint: `https://${HOST}/statements`, token: TOKEN } };
}
