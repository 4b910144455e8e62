/** What a page sent to be exported. A statement is signed, so one with its rows missing is refused, not printed empty. */
import { getOrThrow } from '#core/store/managed-clients';
import { idOf, isRecord, record, text, textOrNull } from '#shared/values';
import type { BundleArguments } from './accountant/bundle';
import type { StatementRequest } from './records';

type Period = Pick<StatementRequest, 'from' | 'to' | 'rangeLabel' | 'clientLabel'>;

function assertRows(rows: unknown): void {
  if (!Array.isArray(rows) || !rows.every(isRecord)) throw new Error('The transactions of this document are missing.');
}

function readPeriod<Sent extends Period>(sent: Sent): Sent {
  const { from, to, rangeLabel, clientLabel } = record(sent);
  return {
    ...sent,
    from: text(from),
    to: text(to),
    rangeLabel: text(rangeLabel),
    clientLabel: textOrNull(clientLabel),
  };
}

export function readCompanyPeriod<Sent extends Period & { managedClientId: number }>(sent: Sent): Sent {
  return { ...readPeriod(sent), managedClientId: getOrThrow(idOf(record(sent).managedClientId)).id };
}

export function readRequest(sent: StatementRequest): StatementRequest {
  const request = readCompanyPeriod(sent);
  assertRows(request.transactions);
  return request;
}

/** A bundle may come without rows, since it can read them from the ledger. */
export function readBundle(sent: BundleArguments): BundleArguments {
  const bundle = readPeriod(sent);
  assertRows(bundle.transactions ?? []);
  return bundle;
}
