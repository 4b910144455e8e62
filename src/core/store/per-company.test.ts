/*
 * Checks which first arguments `perCompany` swaps for the primary's id, by wrapping a handler that
 * hands back what it was given.
 */
import { expect, test } from 'vitest';
import type { Sender } from '#bridge/operations';
import { startOfflineCore } from '#testing/core';
import { add, setTolvikUid } from './managed-clients';
import { perCompany } from './per-company';

function addBank(label: string, companyUid: string | null): number {
  const { id } = add({ label, crm_email: 'office@halcyon.example' });
  setTolvikUid(id, companyUid);
  return id;
}

test("only the numeric id of a company's other bank becomes the primary's", async () => {
  const { host } = await startOfflineCore();
  const [sender] = host.windows.pages();
  const uid = '0b9f6c1e-7a52-4c0d-9a3e-5f1d2c4b6a70';
  const [primary, second, alone] = [addBank('First', uid), addBank('Second', uid), addBank('Alone', null)];
  const handler = perCompany((_sender: Sender, id: number, other: number) => [id, other]);
  const call = (id: unknown) => Reflect.apply(handler, undefined, [sender, id, second]);

  expect(call(second)).toEqual([primary, second]);
  // The primary, a bank without a company and an unknown id come back unchanged, as do a string
  // and null, which are no numbers. The second argument stays `second`, though it is a bank's id
  // too.
  for (const id of [primary, alone, 999, String(second), null]) expect(call(id)).toEqual([id, second]);
});
