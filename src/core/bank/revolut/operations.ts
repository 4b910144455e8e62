/*
 * Offers the steps of setting up a Revolut connection as operations of the bridge. The handlers
 * hold little logic: they drop the sender, pass ids through idOf or holdersBank and strings
 * through text, and leave the work to the setup modules.
 */
import type { Operations, Sender } from '#bridge/operations';
import { markKeyringDirtyLazy } from '#core/sharing/changed';
import { idOf, text } from '#shared/values';
import { holdersBank } from '../operations/cards';
import { relayIpv4, relayOn } from '../relay';
import { revolutSecrets } from './secrets';
import {
  clipboardClientIdNow,
  markWentToRevolut,
  revolutCopy,
  revolutPrepare,
  revolutReset,
  revolutSaveClientId,
} from './setup';
import { revolutConnect } from './setup/connect';
import { bankAddTargets, startRevolutConnection } from './setup/start';

/**
 * Null when the connection has no Revolut secrets. The relay state itself is the same for every
 * connection, as neither relay call takes an id.
 */
function revolutRelayState(mcId: number): { on: boolean; ipv4: string } | null {
  return revolutSecrets(mcId) && { on: relayOn(), ipv4: relayIpv4() };
}

/** The guided set-up of a Revolut connection. */
export const revolutOperations = {
  bankAddTargets: () => bankAddTargets(),
  bankRevolutStart(_sender: Sender, id: number) {
    const started = startRevolutConnection(idOf(id));
    // A failed start adds nothing, and a resumed one was already there, so only a new connection
    // marks the roster as changed.
    if (started.ok && !started.resumed) markKeyringDirtyLazy('roster');
    return started;
  },
  bankRevolutPrepare: (_sender: Sender, id: number) => revolutPrepare(holdersBank(id)),
  bankRevolutOpened: (_sender: Sender, id: number) => markWentToRevolut(holdersBank(id)),
  bankRevolutCopy: (_sender: Sender, id: number, lineId: string) => revolutCopy(holdersBank(id), text(lineId)),
  bankRevolutClipboard: () => clipboardClientIdNow(),
  bankRevolutClientId: (_sender: Sender, id: number, clientId: string) =>
    revolutSaveClientId(holdersBank(id), text(clientId)),
  bankRevolutReset: (_sender: Sender, id: number) => revolutReset(holdersBank(id)),
  bankRevolutConnect: (_sender: Sender, id: number, clientId: string) =>
    revolutConnect(holdersBank(id), text(clientId)),
  bankRelayGet: (_sender: Sender, id: number) => revolutRelayState(idOf(id)),
} satisfies Operations;
