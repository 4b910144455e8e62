/*
 * Registers a signing key on the sandbox's Wise token, connects Boreas's profile with the token
 * and that key, then asks the new bank for its cards.
 */
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { DEMO_WISE_TOKEN } from '#sandbox/demo/wise';
import { found } from '#sandbox/wise/records';
import { connectWise, registerScaKey } from '../fixtures/wise';
import type { Visit } from './visit';

/** Gives Boreas its third bank. */
export async function addWise(visit: Pick<Visit, 'bridge' | 'clock' | 'sandbox' | 'mcIdOf'>): Promise<void> {
  const { wise } = visit.sandbox;
  const keys = { apiToken: DEMO_WISE_TOKEN, scaPrivateKeyPem: registerScaKey(found(wise.tokens.get(DEMO_WISE_TOKEN))) };
  const id = await connectWise(visit, visit.mcIdOf('boreas'), wise.profile(DEMO_COMPANIES.boreas.name), keys);
  // This comes last, since the call needs the id that connecting returns.
  await visit.clock.run(visit.bridge.bankCards(id));
}
