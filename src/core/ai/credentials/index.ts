/** Chooses the credential of a model call: the company's own key, a federated token, or a key for the whole Mac. */

import { AiAuthError, ClaudeError } from '#core/ai/errors';
import { type AiCredential, asCredential, type RequestCredential } from '#core/ai/vendor';
import { setupClaudeKey, setupOwnClaudeKey } from '#core/identity/provided-keys';
import { currentPersonUid } from '#core/identity/session-store';
import { clearApiKey, getApiKey, setApiKey } from '#core/store/secret-files';
import { aiBearer, aiCompanyUid, federationOn } from './tokens';

const KEY_NAME = 'claude';
const KEY_PREFIX = 'sk-ant';

function storedKey(mcId?: number): string | null {
  return setupClaudeKey(mcId) ?? getApiKey(KEY_NAME);
}

/** Null when the service has switched federation off. Any other refusal ends the call. */
export async function federatedCredential(
  company: string,
  purpose: string,
  rejected?: string,
): Promise<AiCredential | null> {
  try {
    return { kind: 'bearer', token: await aiBearer(company, purpose, rejected), company, purpose };
  } catch (error) {
    if (error instanceof AiAuthError && error.kind === 'off') return null;
    throw error;
  }
}

export async function credentialFor(purpose = 'reader'): Promise<AiCredential> {
  const own = setupOwnClaudeKey();
  if (own) return { kind: 'key', key: own };
  const federated = federationOn();
  const company = federated ? aiCompanyUid() : null;
  const token = company && (await federatedCredential(company, purpose));
  if (token) return token;
  const key = storedKey();
  if (key) return { kind: 'key', key };
  if (federated && !company) throw new AiAuthError(currentPersonUid() ? 'not-allowed' : 'sign-in');
  throw new ClaudeError('Claude API key not configured', 401);
}

/** Whether a model can be called for that company, or the one being worked for. AI passes skip their work when it cannot. */
export function isConfigured(mcId?: number): boolean {
  return !!storedKey(mcId) || federationOn();
}

/** The credential for listing the vendor's models; null when there is none. */
export function modelsCredential(): Promise<RequestCredential | null> {
  return credentialFor('quick').then(asCredential, () => null);
}

export interface ClaudeStatus {
  configured: boolean;
  setupByTolvik: boolean;
  federated: boolean;
}

export function claudeStatus(mcId?: number): ClaudeStatus {
  return { configured: isConfigured(mcId), setupByTolvik: setupClaudeKey(mcId) !== null, federated: federationOn() };
}

export function storeOwnKey(key: string): void {
  if (!key.startsWith(KEY_PREFIX)) throw new Error('Invalid API key format');
  setApiKey(KEY_NAME, key.trim());
}

export function clearOwnKey(): void {
  clearApiKey(KEY_NAME);
}
