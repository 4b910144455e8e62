/** One bank connection, with its state on this Mac. */
import { Lock } from 'lucide';
import type { BridgeOperations } from '#bridge/page-bridge';
import type { BankConnectionSummary } from '#core/bank/entity';
import { can } from '#pages/companies/access';
import { orNull } from '#pages/kit/answers';
import { avatar } from '#pages/kit/avatar';
import { bridge } from '#pages/kit/bridge';
import { button, linkButton } from '#pages/kit/button';
import { card } from '#pages/kit/card';
import { chip } from '#pages/kit/chip';
import type { Child, Content } from '#pages/kit/el';
import { icon } from '#pages/kit/icon';
import { keyValues } from '#pages/kit/key-values';
import { row } from '#pages/kit/layout';
import { listRow } from '#pages/kit/list';
import { muted, toned } from '#pages/kit/text';
import { isPortalKind } from '#shared/bank-kinds';
import { joinPresent } from '#shared/text';
import { fmtWhen } from '../../times';
import { mailto, type RoomContext } from '../window/blocks';
import { forgetLogin, handToBank, moveHere, renewPermission } from './acts';
import {
  accountsLine,
  type Connector,
  heldElsewhereWords,
  KEPT_LOGIN_WORDS,
  ownershipLine,
  permissionWords,
  sendingSentence,
  setUpWords,
} from './words';

/**
 * Kept to the few fields a card uses, so that the room can also build one by hand when the bank
 * overview could not be read.
 */
export type Connection = Pick<
  BankConnectionSummary,
  'mcId' | 'kind' | 'bankName' | 'label' | 'holder' | 'state' | 'ledgerAt' | 'accounts' | 'lease'
>;

const NOT_CONNECTED = 'Not connected on this Mac';

type Bank = Awaited<ReturnType<typeof readBank>>;
type SavedLogin = Awaited<ReturnType<BridgeOperations['bankLoginSavedStatus']>>;

/**
 * Reads everything before drawing, then picks one of two layouts. The bank's own capabilities
 * decide; its kind is asked only when they could not be read.
 */
export async function bankArticle(ctx: RoomContext, connection: Connection): Promise<HTMLElement> {
  const bank = await readBank(connection);
  const isPortal = bank.caps ? bank.caps.auth === 'portal' : isPortalKind(bank.kind);
  return isPortal ? portalCard(ctx, bank) : apiCard(ctx, bank);
}

/** A read that fails only leaves its line out. */
async function readBank(connection: Connection) {
  const { mcId } = connection;
  // The five reads run side by side. Each has its own `orNull`, because a single rejection would
  // otherwise fail `Promise.all` and with it the whole card.
  const [caps, connector, sync, login, ownership] = await Promise.all([
    orNull(bridge.bankCapabilities(mcId)),
    orNull(bridge.bankConnectorStatus(mcId)),
    orNull(bridge.bankSyncState(mcId)),
    orNull(bridge.bankLoginSavedStatus(mcId)),
    orNull(bridge.bankOwnershipState(mcId)),
  ]);
  // The first time present wins: the last answer, else the last sync, else the ledger's time from
  // the overview. With `sync` null and a `ledgerAt`, the card shows `ledgerAt`; with none of them,
  // the bank counts as never read.
  const answeredAt = sync?.answeredAt ?? sync?.syncedAt ?? connection.ledgerAt;
  // `mayHold` is worked out once here and decides whether the card offers to refresh, move, sign
  // in or renew.
  return { ...connection, caps, connector, login, ownership, answeredAt, mayHold: can(mcId, 'bank.hold') };
}

/** The chip and the act of a bank that some Mac is connected to; null when none is. */
function connectedState(ctx: RoomContext, bank: Bank): Content {
  // Tested before `state`, so a bank held by another Mac shows that even when its state reads
  // 'connected'.
  if (bank.lease === 'held-elsewhere') return heldElsewhere(ctx, bank);
  // It has to be null and not false or an empty list: both cards use `??` to put their own sign-in
  // content in its place.
  if (bank.state !== 'connected') return null;
  return [
    chip(joinPresent(['Connected on this Mac', fmtWhen(bank.answeredAt)]), 'ok', { dot: true }),
    bank.mayHold && button('Refresh now', { onClick: () => handToBank(ctx, bank.mcId, { live: true }) }),
  ];
}

/**
 * Returns a general chip and the button at once, and corrects them when the lease status arrives,
 * so the card need not wait for that read.
 */
function heldElsewhere(ctx: RoomContext, { mcId, bankName, mayHold }: Bank): Content {
  const where = chip('On another Mac');
  const move = button('Move to this Mac', { onClick: () => moveHere(ctx, mcId, bankName) });
  const both = row({ gap: 3 }, where, mayHold && move);
  // Changes the very nodes already handed out in `both`. If the read fails, the general chip and
  // the button simply stay.
  void orNull(bridge.bankLeaseStatus(mcId)).then((lease) => {
    if (!lease) return;
    where.replaceWith(chip(heldElsewhereWords(lease)));
    // A shared lease is worded as held on this Mac, so there is nothing to move. Removing a button
    // that was never placed, for want of the right, does nothing.
    if (lease.shared) move.remove();
  });
  return both;
}

/**
 * Yields false without the right to hold the bank. `live: false` makes the Bank tab start a
 * sign-in instead of a refresh.
 */
function signInButton(ctx: RoomContext, { mcId, mayHold }: Bank, kind?: 'primary'): Child {
  return mayHold && button('Sign in to the bank', { kind, onClick: () => handToBank(ctx, mcId, { live: false }) });
}

function headRow(name: string, subtitle: string, end: Content): HTMLElement {
  return listRow({
    start: avatar(name.slice(0, 1), { square: true, size: 32 }),
    title: name,
    subtitle,
    end,
    wrap: true,
  });
}

/**
 * Draws a bank that is signed in to by code. `word` names it in the title, the rule and the forget
 * sheet alike, so the three agree.
 */
function portalCard(ctx: RoomContext, bank: Bank): HTMLElement {
  const word = bank.kind === 'tolvik' ? 'Tolvik' : bank.bankName;
  const rule = `You sign in with the code ${word} sends you, each time. That is the bank’s rule.`;
  // `Boolean(bank.answeredAt)` is what `ownershipLine` takes as `wasRead`: it separates a bank
  // awaiting its first sign-in from one that answered but could not be checked.
  const ownership = bank.ownership && ownershipLine(bank.ownership, Boolean(bank.answeredAt));
  // Someone without the right sees a plain chip instead of a button that they could not use.
  const idle = bank.mayHold ? signInButton(ctx, bank, 'primary') : chip(NOT_CONNECTED);
  return card(
    { class: 'tcr-bank' },
    headRow(word, rule, connectedState(ctx, bank) ?? idle),
    keptLoginLine(bank.login, () => forgetLogin(ctx, bank.mcId, word)),
    ownership && muted(ownership.isBad ? toned('bad', ownership.words) : ownership.words),
  );
}

function keptLoginLine(login: SavedLogin | null, onForget: () => Promise<void>): Content {
  // A failed read, a login that is not available and one without a state all leave the line out.
  // Past this test, `state` is a key of `KEPT_LOGIN_WORDS`.
  if (!login?.available || !login.state) return null;
  return muted(KEPT_LOGIN_WORDS[login.state], linkButton('Forget the saved login', onForget));
}

function apiCard(ctx: RoomContext, bank: Bank): HTMLElement {
  const { mcId, kind, bankName, caps, connector } = bank;
  // Only an explicit `false` says the bank is not set up. An unread connector gives undefined here
  // and falls back to the milder words.
  const notConnected = connector?.configured === false ? 'Not set up on this Mac yet' : NOT_CONNECTED;
  // `||` and not `??`, because `accountsLine` gives an empty string, not null, when there are no
  // accounts.
  const accounts = accountsLine(bank.accounts) || bank.holder || 'No account on this Mac yet';
  const renew = linkButton(connector?.connected ? 'Renew now' : 'Give it now', () =>
    renewPermission(ctx, mcId, bankName),
  );
  // Unread capabilities count as able to pay; only a known, empty list of payment types makes the
  // card say that payments are made elsewhere.
  const canPay = !caps || caps.paymentTypes.length > 0;
  // Rows that depend on a condition become false when it fails: the permission row needs a bank
  // with 'oauth', and the last row a lease held by this Mac.
  return card(
    { class: 'tcr-bank' },
    headRow(bankName, accounts, connectedState(ctx, bank) ?? [chip(notConnected), signInButton(ctx, bank)]),
    keyValues([
      ['Keys', keysLine(connector, () => mailto(`${bankName} keys — ${bank.label}`))],
      ['Sending payments', sendingSentence(kind, bankName, caps?.paymentAuth ?? null, canPay)],
      caps?.auth === 'oauth' && [
        `${kind === 'revolut' ? 'Revolut' : bankName}’s permission`,
        bank.mayHold ? [permissionWords(connector), ' · ', renew] : permissionWords(connector),
      ],
      bank.lease === 'held' && ['On this Mac', 'The bank stays with one Mac at a time — this one.'],
    ]),
  );
}

/**
 * Setup by Tolvik wins over `configured`, so keys count as typed here only when Tolvik did not set
 * them up. An unread connector ends in the last case, with the offer to ask Tolvik.
 */
function keysLine(connector: Connector | null, ask: () => Promise<void>): Content {
  if (connector?.setupByTolvik) return row({ gap: 1 }, icon(Lock, { size: 14 }), setUpWords(connector));
  return connector?.configured
    ? ['Typed on this Mac before Tolvik set banks up — ', linkButton('ask Tolvik to take them over', ask)]
    : [toned('neutral', 'Not set up yet — Tolvik sets the keys up for you. '), linkButton('Ask Tolvik', ask)];
}
