/**
 * The crew write their own records, from their phones. The service knows them by their uid, which such a body names, and
 * looks no further. So a person's word counts on themselves alone, and decides nothing: the payroll office confirms.
 */
import type { LogEntry } from '#core/network/entry';
import { recordIdOf } from '#core/sharing/objects';
import { bareUid } from '#shared/provisioning/ids';
import { lowerOrNull, text } from '#shared/values';
import { type Applier, type EntryState, KEPT } from '../../apply/result';
import { contentOf, recordApplier, recordBody } from '.';

const ANOTHERS = `${KEPT}nobody but the payroll office writes of another person`;
const OWN_DECISION = `${KEPT}nobody decides on their own papers`;

/** Whether the note says that the entry was passed over for what it dared. */
export function isOverreach(note: string | null): boolean {
  return note === ANOTHERS || note === OWN_DECISION;
}

function overreach(entry: LogEntry, state: EntryState): string | null {
  const signer = bareUid(entry.actor);
  if (!state || !text(entry.body).toLowerCase().includes(signer)) return null;
  const { person_uid, status } = contentOf(state);
  const owners = [person_uid, recordBody(recordIdOf(entry.object))?.person_uid].map(lowerOrNull);
  if (owners.some((owner) => owner && owner !== signer)) return ANOTHERS;
  return entry.type === 'rec.crew_certificate' && status !== 'pending' ? OWN_DECISION : null;
}

export function crewApplier(kind: string): Applier {
  const store = recordApplier(kind);
  return (ctx, entry, state) => overreach(entry, state) ?? store(ctx, entry, state);
}
