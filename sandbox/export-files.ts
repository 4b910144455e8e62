/** Where a platform keeps the images that its exports link to. */
import { Hono } from 'hono';
import { EXPORT_FILES_HOST, exportedPaper } from './demo/exports';
import type { StandIn } from './frame/stand-in';
import { invoicePdf, receiptPhoto } from './model/samples';

/**
 * Serves files by the last part of their address, from a map that others fill or, failing that,
 * from the demo's papers, which are made on request. An answer is either bytes with their type or
 * a redirect, and an unknown name gets a 404 page.
 */
type Answer = { bytes: Uint8Array; mime: string } | { redirect: string };

interface ExportFiles {
  /** By the last part of their address. The demo's papers need none. */
  answers: Map<string, Answer>;
  urlOf(name: string): string;
}

async function demoPaper(id: string): Promise<Answer | null> {
  const facts = exportedPaper(id);
  if (!facts) return null;
  const isSlip = facts.type === 'receipt';
  return isSlip
    ? { bytes: await receiptPhoto(facts), mime: 'image/jpeg' }
    : { bytes: await invoicePdf(facts), mime: 'application/pdf' };
}

export function exportFilesStandIn(): StandIn<ExportFiles> {
  const answers: ExportFiles['answers'] = new Map();
  const routes = new Hono().get('/:name', async (c) => {
    const name = c.req.param('name');
    // An entry in the map wins over a demo paper of the same name, and then no paper is drawn.
    const answer = answers.get(name) ?? (await demoPaper(name));
    if (!answer) return c.html('<h1>This image is no longer available</h1>', 404);
    if ('redirect' in answer) return c.redirect(answer.redirect);
    return c.body(new Uint8Array(answer.bytes), 200, { 'content-type': answer.mime });
  });
  // The handle holds the very map that the route reads, so an answer added later is served from
  // the next request on.
  return {
    hosts: [EXPORT_FILES_HOST],
    routes,
    handle: { answers, urlOf: (name) => `https://${EXPORT_FILES_HOST}/${name}` },
  };
}
