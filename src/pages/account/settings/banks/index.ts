/** The Banks room: each bank connection of one company. */

import type { BankLeaseState } from '#core/bank/lease/records';
import { can } from '#pages/companies/access';
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { until } from '#pages/kit/lifetime';
import { skeletonRows } from '#pages/kit/progress';
import { muted } from '#pages/kit/text';
import { isPortalKind } from '#shared/bank-kinds';
import { joinPresent } from '#shared/text';
import { add, companyRoom, emptyLine, mailto, type RoomCompany, type RoomContext } from '../window/blocks';
import { bankArticle, type Connection } from './card';

/**
 * Puts a placeholder for each bank on the page first and swaps in the cards as they become ready.
 * Without a company only a notice and the ask line are drawn.
 */
export async function drawBanks(ctx: RoomContext): Promise<void> {
  const about = 'Tolvik sets the banks up. You only sign in to a bank when it asks for its own code.';
  const company = companyRoom(ctx, 'Banks', about);
  if (!company) {
    return add(
      ctx,
      card({}, emptyLine('No bank on this Mac yet — Tolvik sets the banks up with your company.')),
      askLine(null),
    );
  }
  const connections = (await readConnections(company)).sort(apiBanksFirst);
  // The room may have gone while the list was read; stopping here keeps a listener and cards from
  // being added to it.
  if (!ctx.alive()) return;
  // Drawing a card asks who holds its bank, which is told again.
  const holders = new Map(connections.map(({ mcId, lease }) => [mcId, lease]));
  const onHolder = (mcId: number, { status }: BankLeaseState) => {
    // Repaints only for a bank listed here whose lease differs from the one it was drawn with.
    // Drawn as 'held', a report of 'held' is ignored, while 'held-elsewhere' redraws the room.
    if (holders.has(mcId) && holders.get(mcId) !== status) ctx.repaint();
  };
  // Tied to the room's signal, so that the subscription does not outlive this drawing.
  until(ctx.signal, bridge.onBankLeaseChanged(onHolder));
  // Each card has its place before it is ready, so the order holds whichever bank answers first.
  const places = connections.map((connection) => ({ connection, place: card({}, skeletonRows(1)) }));
  // An empty list has two possible causes, and the right to read banks tells them apart.
  const none = can(company.id, 'bank.read')
    ? `${company.name} has no bank on this Mac yet.`
    : `Your role does not include the banks of ${company.name}.`;
  add(ctx, places.length > 0 ? places.map(({ place }) => place) : card({}, emptyLine(none)), askLine(company.name));
  // Each placeholder is replaced as soon as its own card is ready, so a slow bank does not hold
  // back the others.
  await Promise.all(places.map(async ({ connection, place }) => place.replaceWith(await bankArticle(ctx, connection))));
}

/** Without an overview, the company's own record stands in for its bank. */
async function readConnections({ id, name }: RoomCompany): Promise<Connection[]> {
  const overview = await orNull(bridge.bankEntityOverview(id));
  if (overview) return overview.connections.filter(({ state }) => state !== 'disconnected');
  const caps = await orNull(bridge.bankCapabilities(id));
  if (!caps) return [];
  const bank = { mcId: id, kind: caps.kind, bankName: caps.label, label: name };
  // 'signin' makes the card offer a sign-in, and 'unknown' matches neither of the lease values
  // that the card tests for, so nothing is claimed about who holds the bank.
  return [{ ...bank, state: 'signin', accounts: [], holder: null, ledgerAt: null, lease: 'unknown' }];
}

function apiBanksFirst(left: Connection, right: Connection): number {
  // A portal bank counts 1 and any other 0, so 0 - 1 puts the other first. Two of the same sort
  // give 0, and the name decides.
  return (
    Number(isPortalKind(left.kind)) - Number(isPortalKind(right.kind)) || left.bankName.localeCompare(right.bankName)
  );
}

function askLine(companyName: string | null): HTMLElement {
  // A null name is skipped together with its separator: the subject is "Banks" alone, or "Banks —
  // Acme" for a company called Acme.
  const subject = joinPresent(['Banks', companyName], ' — ');
  const body = `${joinPresent(['Please add or move a bank', companyName], ' for ')}:\n\n`;
  const ask = linkButton('ask Tolvik', () => mailto(subject, body));
  return muted('Need another bank, or a bank moved to another company? Tolvik does it for you — ', ask, '.');
}
