/** Each company's access register. */
import { type JsonRecord, record, records } from '#shared/values';
import type { Network } from './network';
import { refuse, requiredText } from './refusals';

const MAX_PER_CALL = 200;

export interface AccessEvent {
  companyUid: string;
  kind: string;
  /**
   * Kept as the sender wrote it; it is neither parsed nor used for sorting.
   */
  at: string;
  offline: boolean;
  detail: JsonRecord;
  /**
   * Sent once per call and repeated on each of its events.
   */
  actor: JsonRecord;
}

export function accessEventRoutes(network: Network) {
  /** By event id, so that a repeat adds nothing. */
  const register = network.keep('network.accessEvents', () => new Map<string, AccessEvent>());

  network.companyRoute('POST', 'access-events', 'member', ({ company, body }) => {
    const events = records(body.events);
    if (events.length === 0 || events.length > MAX_PER_CALL) refuse(422, null, `Send 1 to ${MAX_PER_CALL} events.`);
    for (const event of events) {
      // An id already held gets the new contents but keeps its place in the map, so the order is
      // that of first arrival.
      register.set(requiredText(event, 'event_id'), {
        companyUid: company.uid,
        kind: requiredText(event, 'kind'),
        at: requiredText(event, 'at'),
        offline: event.offline === true,
        detail: record(event.detail),
        actor: record(body.actor),
      });
    }
    // Counts what was sent, repeats included: three events sent twice answer 3 both times, while
    // the register holds three.
    return { accepted: events.length };
  });

  return {
    /** Oldest first. */
    of: (company: { uid: string }) => [...register.values()].filter(({ companyUid }) => companyUid === company.uid),
  };
}
