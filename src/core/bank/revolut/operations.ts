import type { Operations, Sender } from '#bridge/operations';
import { markKeyringDirtyLazy } from '#core/app/changed';
import { text } from '#shared/values';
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

function revolutRelayState(mcId: number): { on: boolean; ipv4: string } | null {
  return revolutSecrets(mcId) && { on: relayOn(), ipv4: relayIpv4() };
}

/** The guided set-up of a Revolut connection. */
export const revolutOperations = {
  bankAddTargets: () => bankAddTargets(),
  bankRevolutStart(_sender: Sender, id: number) {
    const started = startRevolutConnection(Number(id));
    if (started.ok && !started.resumed) markKeyringDirtyLazy('roster');
    return started;
  },
  bankRevolutPrepare: (_sender: Sender, id: number) => revolutPrepare(Number(id)),
  bankRevolutOpened: (_sender: Sender, id: number) => markWentToRevolut(Number(id)),
  bankRevolutCopy: (_sender: Sender, id: number, lineId: string) => revolutCopy(Number(id), text(lineId)),
  bankRevolutClipboard: () => clipboardClientIdNow(),
  bankRevolutClientId: (_sender: Sender, id: number, clientId: string) =>
    revolutSaveClientId(Number(id), text(clientId)),
  bankRevolutReset: (_sender: Sender, id: number) => revolutReset(Number(id)),
  bankRevolutConnect: (_sender: Sender, id: number, clientId: string) => revolutConnect(Number(id), text(clientId)),
  bankRelayGet: (_sender: Sender, id: number) => revolutRelayState(Number(id)),
} satisfies Operations;
