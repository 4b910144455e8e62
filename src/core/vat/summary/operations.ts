/*
 * Serves the bridge's request for a VAT summary. Judging the period's documents is awaited first,
 * because the summary reads stored judgements and does no judging itself. Arguments from the
 * caller pass through the shared value converters before use.
 */
import type { Operations, Sender } from '#bridge/operations';
import { idOf, record, text } from '#shared/values';
import { judgeDocuments } from '../runs';
import type { Directions } from './compute';
import { vatSummary } from './index';

function directionsOf(sent: unknown): Directions {
  return Object.fromEntries(Object.entries(record(sent)).map(([key, direction]) => [key, text(direction)]));
}

export const vatSummaryOperations = {
  invoiceVatSummary: async (
    _sender: Sender,
    id: number,
    from: string,
    to: string,
    directionByTransferId?: Directions,
  ) => {
    await judgeDocuments(idOf(id), text(from), text(to));
    return vatSummary(idOf(id), text(from), text(to), directionsOf(directionByTransferId));
  },
} satisfies Operations;
