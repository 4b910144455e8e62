/** The charterer's advance behind a refund, from the bill itself and from the charter that provisioning keeps. */
import { isDeepStrictEqual } from 'node:util';
import { background } from '#core/base/background';
import { log } from '#core/base/log';
import { charters } from '#core/budget/service/charters';
import { charter, heardCharter } from '#core/provisioning/close-out';
import { withTimeout } from '#shared/async';
import type { BillDetail } from '#shared/bills/detail';
import { nowIso } from '#shared/clock';
import { getOrCreate } from '#shared/collections';
import { dayParts } from '#shared/days';
import { errorText } from '#shared/errors';
import { bareBill } from '#shared/provisioning/ids';
import { type JsonRecord, numberOr, record, text, textOrNull, trimmedOrNull } from '#shared/values';
import { billsChanged } from '../../change-notices';
import type { ToPayApa } from '../records';

const SOMEBODY_ASHORE = 'the broker';
const KNOWN_WAIT_MS = 250;

/** "Charter Portofino · 3–9 Jun" was in Portofino. */
function placeIn(name: unknown): string | null {
  return typeof name === 'string' ? (name.replace(/^charter +/i, '').split(' · ')[0] ?? null) : null;
}

/** What money is held back for. Older statements say it only in their note: "The engine parts are to come." */
export function holdbackForOf({ holdback_for, note }: JsonRecord): string | null {
  const given = trimmedOrNull(holdback_for);
  const [, awaited] = /^the (.+) (?:is|are) to come\.?$/i.exec(text(note).trim()) ?? [];
  return given ?? (awaited ? `the ${awaited}` : null);
}

function factsOf(detail: {
  period: object;
  statement?: unknown;
  statements?: readonly unknown[];
  apa?: unknown;
}): ToPayApa {
  const period = record(detail.period);
  const statement = record(detail.statement ?? detail.statements?.at(-1));
  const [booked, advance] = [record(period.charter), record(detail.apa)];
  const [sent, ack] = [record(advance.sent), record(advance.ack)];
  const minor = (name: string) => numberOr(statement[name], 0);
  const heldBackMinor = minor('holdback_minor');
  return {
    period: text(period.qzid),
    place: placeIn(period.name),
    from: text(period.starts_on),
    until: text(period.ends_on),
    charterRef: textOrNull(booked.ref) || textOrNull(period.ref) || null,
    receivedMinor: minor('received_minor'),
    spentMinor: minor('spent_minor'),
    leftoversMinor: minor('leftovers_minor'),
    dueBackMinor: minor('due_back_minor'),
    heldBackMinor,
    heldBackWhat: heldBackMinor > 0 ? holdbackForOf(statement) : null,
    refundMinor: minor('refund_now_minor'),
    statementOn: textOrNull(record(statement.made).at)?.slice(0, 10) ?? null,
    sentAt: textOrNull(sent.at) || null,
    acknowledged: ack.at
      ? {
          by: textOrNull(ack.by) || SOMEBODY_ASHORE,
          company: textOrNull(record(booked.broker).name),
          at: text(ack.at),
        }
      : null,
  };
}

/** The service adds up a charter's whole account, so one that was told before holds up the board only briefly. */
async function factsOfCharter(primary: number, period: string): Promise<ToPayApa | null> {
  const heard = heardCharter(primary, period);
  const answer = charter(primary, period).then((told) => (told.ok ? factsOf(told.detail) : null));
  if (!heard) return answer;
  const known = factsOf(heard);
  return withTimeout(answer, KNOWN_WAIT_MS, () => {
    background('[topay] a charter that was told late', async () => {
      if (!isDeepStrictEqual(await answer, known)) billsChanged(primary);
    });
    return known;
  });
}

/** Only those of which nothing is known yet, for which the board would wait. */
export async function readChartersAhead(primary: number, refunds: readonly Pick<BillDetail, 'apa'>[]): Promise<void> {
  for (const { apa } of refunds) {
    if (apa && !heardCharter(primary, apa.period.id)) await charter(primary, apa.period.id);
  }
}

/** Reads the charter that a refund closes. Only where the bill does not name it are the years' charters searched, once each. */
export function apaReader(primary: number): (refund: Pick<BillDetail, 'bill' | 'apa'>) => Promise<ToPayApa | null> {
  const weeks = new Map<number, ReturnType<typeof charters>>();

  async function charterWith(bill: string): Promise<string | null> {
    const { year } = dayParts(nowIso());
    for (const fiscalYear of [year, year - 1]) {
      const found = (await getOrCreate(weeks, fiscalYear, () => charters(primary, fiscalYear))).charters.find((week) =>
        [week.refund, record(week.apa?.refund)].some((refund) => bareBill(text(refund?.bill)) === bill),
      );
      if (found) return text(found.period.qzid);
    }
    return null;
  }

  async function read({ bill, apa }: Pick<BillDetail, 'bill' | 'apa'>): Promise<ToPayApa | null> {
    const period = apa?.period.id ?? (await charterWith(bill));
    return period ? factsOfCharter(primary, period) : null;
  }

  return (refund) =>
    read(refund).catch((error: unknown) => {
      const why = errorText(error, 80);
      log.info(`[topay] mc=${primary}: the APA of ${refund.bill.slice(0, 8)} was not read — ${why}`);
      return null;
    });
}

type BillApa = NonNullable<BillDetail['apa']>;

/** The amounts of the statement that came with the bill, which hold over those that were read. */
function statementFacts(statement: NonNullable<BillApa['statement']>, read: ToPayApa | null): Partial<ToPayApa> {
  const { topupsMinor, spentMinor, holdbackMinor, refundMinor, sentAt } = statement;
  const receivedMinor = statement.receivedMinor + topupsMinor;
  return {
    receivedMinor,
    spentMinor,
    leftoversMinor: statement.leftoversMinor ?? read?.leftoversMinor ?? 0,
    dueBackMinor: statement.dueBackMinor ?? read?.dueBackMinor ?? receivedMinor - spentMinor,
    heldBackMinor: holdbackMinor,
    heldBackWhat: holdbackMinor > 0 ? (statement.holdbackFor ?? read?.heldBackWhat ?? null) : null,
    refundMinor,
    statementOn: sentAt?.slice(0, 10) ?? read?.statementOn ?? null,
    sentAt: sentAt ?? read?.sentAt ?? null,
  };
}

const NOTHING_READ = {
  ...{ receivedMinor: 0, spentMinor: 0, leftoversMinor: 0, dueBackMinor: 0, heldBackMinor: 0, refundMinor: 0 },
  ...{ heldBackWhat: null, statementOn: null, sentAt: null, acknowledged: null },
};

/** The bill's own part comes first, and what it leaves open is filled from the charter. */
export function apaFromBill(own: BillDetail['apa'], read: ToPayApa | null): ToPayApa | null {
  if (!own) return read;
  const { period, charter: booked, statement, acknowledged } = own;
  return {
    ...NOTHING_READ,
    ...read,
    period: period.id,
    place: read?.place ?? placeIn(period.name),
    from: period.startsOn ?? read?.from ?? '',
    until: period.endsOn ?? read?.until ?? '',
    charterRef: booked?.number ?? read?.charterRef ?? null,
    ...(statement && statementFacts(statement, read)),
    ...(acknowledged?.at && {
      acknowledged: {
        by: acknowledged.by ?? read?.acknowledged?.by ?? SOMEBODY_ASHORE,
        company: read?.acknowledged?.company ?? null,
        at: acknowledged.at,
      },
    }),
  };
}
