/** The older routes for notes, yearly plans and the event feed, which apps use while the sync log is off. */
import { isDeepStrictEqual } from 'node:util';
import { getOrCreate } from '#shared/collections';
import { integerOrNull, isPositiveInteger, type JsonRecord, record, records, text } from '#shared/values';
import type { CompanyCall, Network } from './network';
import { refuse, requiredText } from './refusals';

/**
 * Both the most notes in one call and the size of a page when they are read back.
 */
const MAX_NOTES = 100;
const MAX_EVENTS = 200;

type Revised = JsonRecord & { rev: number };
type Note = Revised & { note_id: string; transfer_id: string };

interface Annotations {
  notes: Map<string, Note>;
  budgets: Map<number, Revised>;
  /**
   * Only ever added to, since an event's `seq` is its position plus one and readers resume by that
   * number.
   */
  events: JsonRecord[];
}

function revisionOf({ rev }: JsonRecord): number {
  return isPositiveInteger(rev) ? rev : refuse(422, null, 'A revision is needed.');
}

/** Only a higher revision replaces the one held. Answers null when it does. */
function verdictOn(held: Revised | undefined, sent: Revised, content: string): JsonRecord | null {
  // With revision 3 held, a sent 4 is accepted. A 3 with equal content is unchanged, which makes
  // repeating a call harmless; a 3 with other content, or a 2, is stale and gets the held version
  // back.
  if (!held || sent.rev > held.rev) return null;
  // Only the named member is compared, because times and labels can differ between two sendings of
  // the same text.
  const same = sent.rev === held.rev && isDeepStrictEqual(sent[content], held[content]);
  return same ? { status: 'unchanged' } : { status: 'stale', server: held };
}

function noteEventKind(note: Note, isNew: boolean): string {
  if (note.deleted_at) return 'note.deleted';
  return isNew ? 'note.added' : 'note.edited';
}

export function annotationRoutes(network: Network) {
  const companies = network.keep('network.annotations', () => new Map<string, Annotations>());

  const handle = {
    of: (companyUid: string) =>
      getOrCreate(companies, companyUid, (): Annotations => ({ notes: new Map(), budgets: new Map(), events: [] })),

    addEvent(companyUid: string, event: JsonRecord & { kind: string }): void {
      const { events } = handle.of(companyUid);
      // The event may override the actor and the time, but not `seq`, which is set last.
      events.push({ actor_kind: 'network', received_at: network.nowIso(), ...event, seq: events.length + 1 });
    },

    /** Stores a note and tells of it in the feed; by default as one from the owner's edition. */
    putNote(companyUid: string, given: JsonRecord & Pick<Note, 'note_id' | 'transfer_id'>): void {
      const { notes } = handle.of(companyUid);
      // Revision and author kind are defaults that the given note can replace; the time of receipt
      // always comes from the network's clock.
      const note: Note = { rev: 1, author_kind: 'lanternwick', ...given, received_at: network.nowIso() };
      const { note_id, transfer_id, body, rev, client_created_at, offline } = note;
      handle.addEvent(companyUid, {
        kind: noteEventKind(note, !notes.has(note_id)),
        actor_kind: note.author_kind,
        actor_label: note.author_label,
        entity_id: note_id,
        payload: { note_id, transfer_id, body, rev },
        transfer_id,
        client_created_at,
        offline,
      });
      // Stored after the event is made, because the event tells an added note from an edited one
      // by whether the id is already held.
      notes.set(note_id, note);
    },
  };

  function acceptNote({ company, body }: CompanyCall, sent: JsonRecord): JsonRecord {
    const actor = record(body.actor);
    const note: Note = {
      ...sent,
      note_id: requiredText(sent, 'note_id'),
      transfer_id: requiredText(sent, 'transfer_id'),
      rev: revisionOf(sent),
      // Every desktop edition writes its notes as the same kind of author.
      author_kind: requiredText(actor, 'kind').replace('thistlecomb', 'quendrill'),
      device_label: actor.device,
      deleted_at: sent.deleted === true ? network.nowIso() : null,
    };
    // The stamps set above play no part in the verdict; only the revision and the body do.
    const verdict = verdictOn(handle.of(company.uid).notes.get(note.note_id), note, 'body');
    if (!verdict) handle.putNote(company.uid, note);
    // An accepted note has a null verdict, which spreads to nothing and leaves "applied".
    // Otherwise the verdict's own status replaces it.
    return { note_id: note.note_id, status: 'applied', ...verdict };
  }

  function acceptBudget({ company, person }: CompanyCall, sent: JsonRecord): JsonRecord {
    const fiscal_year = integerOrNull(sent.fiscal_year) ?? refuse(422, null, 'A plan needs its fiscal year.');
    const { budgets } = handle.of(company.uid);
    const budget = { ...sent, rev: revisionOf(sent), updated_at: network.nowIso() };
    const verdict = verdictOn(budgets.get(fiscal_year), budget, 'plan');
    // Returns before anything is stored, so an unchanged or stale plan adds no event.
    if (verdict) return { fiscal_year, ...verdict };
    budgets.set(fiscal_year, budget);
    // The feed says only that a year's plan has changed and to which revision; the plan itself is
    // read from the annotations route.
    handle.addEvent(company.uid, {
      kind: 'budget.updated',
      actor_kind: 'quendrill',
      actor_label: person.name,
      entity_id: String(fiscal_year),
      payload: { fiscal_year, rev: budget.rev },
    });
    return { fiscal_year, status: 'applied' };
  }

  network.companyRoute('POST', 'notes', 'docs.add', (call) => {
    const sent = records(call.body.notes);
    if (sent.length === 0 || sent.length > MAX_NOTES) refuse(422, null, `Send 1 to ${MAX_NOTES} notes.`);
    return { results: sent.map((note) => acceptNote(call, note)) };
  });

  network.companyRoute('POST', 'budgets', 'member', (call) => ({
    results: records(call.body.budgets).map((budget) => acceptBudget(call, budget)),
  }));

  network.companyRoute('GET', 'events', 'txn.read', ({ company, query }) => {
    // `since` is the last `seq` already read. As numbering starts at 1, skipping 5 events makes
    // number 6 the first one returned.
    const later = handle.of(company.uid).events.slice(integerOrNull(query.since) ?? 0);
    // A caller can ask for fewer events, but not for more than the maximum.
    const limit = Math.min(integerOrNull(query.limit) ?? MAX_EVENTS, MAX_EVENTS);
    return { events: later.slice(0, limit), has_more: later.length > limit };
  });

  network.companyRoute('GET', 'annotations', 'txn.read', ({ company, query }) => {
    const { notes, budgets } = handle.of(company.uid);
    // Times are compared as text, so `since` must have the same format as the stored ones. A note
    // received at exactly that time is included.
    const matching = [...notes.values()].filter((note) => text(note.received_at) >= (query.since ?? ''));
    // The end of the page: page 2 ends at 200 and holds the notes from index 100 to 199. Pages
    // count from 1.
    const end = (integerOrNull(query.page) ?? 1) * MAX_NOTES;
    const meta = { has_more: end < matching.length };
    // Plans are not paged or filtered by time: each page carries them all.
    return { notes: matching.slice(end - MAX_NOTES, end), budgets: [...budgets.values()], meta };
  });

  return handle;
}
