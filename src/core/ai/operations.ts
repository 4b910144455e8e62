/*
 * Gathers the AI operations into one table whose entries take the sender first. Most hand straight
 * on to the model door or the credentials; storing or clearing a key first asserts a role, which
 * must come before the change.
 */
import type { Operations, Sender } from '#bridge/operations';
import { assertRoleSomewhere } from '#core/identity/access';
import { errorText } from '#shared/errors';
import { idOf, text } from '#shared/values';
import { claudeStatus, clearOwnKey, modelsCredential, storeOwnKey } from './credentials';
import { verifyKey } from './messages';
import { type DoorStatus, doorStatus } from './models';
import { checkModels } from './models/check';

async function aiCheck(): Promise<DoorStatus> {
  const credential = await modelsCredential();
  // Awaited, so that the status below already holds the outcome. Without a credential the
  // remembered state is returned as it is.
  if (credential) await checkModels(credential);
  return doorStatus();
}

async function claudeVerifyKey(): Promise<{ ok: boolean; error?: string }> {
  try {
    // Any answer containing "ok" in either case passes; a thrown error becomes a result instead.
    return { ok: (await verifyKey()).toLowerCase().includes('ok') };
  } catch (error) {
    return { ok: false, error: errorText(error) };
  }
}

export const aiOperations = {
  aiStatus: (_sender: Sender) => doorStatus(),
  aiCheck: (_sender: Sender) => aiCheck(),
  claudeStatus: (_sender: Sender, id?: number) => claudeStatus(idOf(id)),
  claudeSetKey(_sender: Sender, key: string) {
    // Whoever's key it is pays for every document, and is sent it.
    assertRoleSomewhere('docs.add');
    storeOwnKey(text(key));
  },
  claudeClearKey(_sender: Sender) {
    assertRoleSomewhere('docs.add');
    clearOwnKey();
  },
  claudeVerifyKey: (_sender: Sender) => claudeVerifyKey(),
} satisfies Operations;
