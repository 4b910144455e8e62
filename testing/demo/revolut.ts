/*
 * Connects a second bank to one company through the shared fixture, then requests its cards with
 * the id that the connection returned.
 */
import { DEMO_COMPANIES } from '#sandbox/demo/people';
import { connectRevolut } from '../fixtures/revolut';
import type { Visit } from './visit';

/** Gives Boreas its second bank. */
export async function addRevolut(visit: Visit): Promise<void> {
  const business = visit.sandbox.revolut.business(DEMO_COMPANIES.boreas.name);
  const id = await connectRevolut(visit, visit.mcIdOf('boreas'), business);
  await visit.bridge.bankCards(id);
}
