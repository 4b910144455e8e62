/** Writes states of the log's objects into this Mac's tables, by the applier of their type. */
import { log } from '#core/base/log';
import { canonicalBody, entryAt, type LogEntry } from '#core/network/entry';
import { orderAsLogged } from '#core/provisioning/store/answered';
import type { CompanyContext } from '#core/sharing/context';
import { withoutHooks } from '#core/sharing/outbox/hooks';
import type { Standing } from '#core/sharing/outbox/overtaken';
import { currentPersonSpid } from '#core/sharing/outbox/signing';
import { transaction } from '#core/store/db';
import { errorText } from '#shared/errors';
import { targetFor } from '../appliers';
import type { EntryState, Judgement } from './result';

export function runApplier(ctx: CompanyContext, entry: LogEntry, state: EntryState): Judgement {
  const applier = targetFor(entry.type);
  try {
    const note = applier && withoutHooks(() => transaction(() => applier(ctx, entry, state)));
    return { applied: 'applied', note };
  } catch (error) {
    return { applied: 'failed', note: errorText(error, 200) };
  }
}

function entryOf({ companyUid }: CompanyContext, object: string, { type, state, rev, seq }: Standing): LogEntry {
  const unsigned = {
    actor: currentPersonSpid() ?? '',
    device: '',
    body_sha: '',
    evt: '',
    sig: '',
    blob: null,
    prev: null,
  };
  const body = state && canonicalBody(state);
  const entity = `qz:entity:${companyUid}`;
  return { ...unsigned, entity, object, type, op: state ? 'upsert' : 'delete', rev, body, at: entryAt(), seq };
}

/** For what this Mac makes of its own changes and others'. Answers what was written, in the form of an entry. */
export function writeStanding(ctx: CompanyContext, object: string, standing: Standing): LogEntry {
  const entry = entryOf(ctx, object, standing);
  const { applied, note } = runApplier(ctx, entry, standing.state);
  // The log's order stands, and a row of a later revision would have passed it over.
  const isOrderOfLog = standing.type === 'prov.order' && standing.seq !== null;
  if (isOrderOfLog && ctx.primaryId !== null) orderAsLogged(ctx.primaryId, ctx.companyUid, object);
  if (applied === 'failed') log.warn(`[sync] ${object.slice(0, 24)}…: not written as it stands now — ${note}`);
  return entry;
}
