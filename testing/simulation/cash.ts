/** The cash box, which the service keeps. Each entry's text names it. */
import { randomUUID } from 'node:crypto';
import type { Mac } from './mac';
import { type Action, NOTHING_AT_HAND, type Office } from './office';
import { nth } from './random';

/** Like the form, it tries again with the same id. */
async function insist({ clock }: Office, mac: Mac, press: () => Promise<{ ok: boolean; error?: string }>) {
  const first = await clock.run(press()).catch(() => null);
  // A refusal is tried again just like a call that threw, but a device that has gone down gets no
  // second call. The second result replaces the first, so a refusal followed by a throw ends as
  // "no answer".
  const answer = first?.ok || !mac.isUp ? first : await clock.run(press()).catch(() => null);
  return answer ?? { ok: false, error: 'no answer' };
}

export const spendCash: Action = async (office, mac, { number }) => {
  const [name, amountMinor] = [`cash ${number}`, 100 * number];
  // The id is made outside the closure, so both tries carry it.
  const entry = { id: randomUUID(), kind: 'expense', amountMinor, what: String(number) } as const;
  const answer = await insist(office, mac, () => mac.bridge.cashMoveAdd(mac.mcId, office.cashBox, entry));
  // The entry's amount is positive and the model's is negative: number 7 is sent as 700 and noted
  // as -700.
  const write = { value: String(-amountMinor), by: mac.name };
  // Without a good answer the entry may still have been booked, so either outcome must stay
  // allowed.
  if (answer.ok) office.model.acknowledged(name, write);
  else office.model.inDoubt(name, write);
  return `${name}: ${answer.ok ? 'booked' : answer.error}`;
};

export const strikeCash: Action = async (office, mac, { picks }) => {
  const { clock, model, cashBox } = office;
  const read = await clock.run(mac.bridge.cashMoves(mac.mcId, cashBox));
  // A failed read counts as an empty box.
  const posted = read.ok ? read.items.filter(({ state }) => state === 'posted') : [];
  const move = nth(posted, picks[0]);
  if (!move) return NOTHING_AT_HAND;
  // Null stands for a fact that is gone.
  const [name, write] = [`cash ${move.what}`, { value: null, by: mac.name }];
  const answer = await insist(office, mac, () => mac.bridge.cashMoveVoid(mac.mcId, cashBox, move.id, 'A mistake'));
  if (answer.ok) model.acknowledged(name, write, String(move.amountMinor));
  else model.inDoubt(name, write);
  return `${name}: ${answer.ok ? 'struck' : answer.error}`;
};
