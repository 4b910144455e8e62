/** A card's details show for as long as the bank allows. One timer counts down all of them. */
import { now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { bankSignals } from '../../signals';
import { type BankCard, type CardReveal, revealedCards, tileKey, watchCompany } from '../../state';
import { revealCardDetails } from '../card-actions';

/**
 * Holds a value exactly while the interval runs: toggleCardReveal starts it and tick clears it.
 */
let revealTicker: ReturnType<typeof setInterval> | undefined;

/**
 * Rounds up, so 200 ms left still reads as 1. Zero comes only once the end is reached, which is
 * the sign tick uses to drop a card.
 */
export function secondsLeft({ until }: CardReveal): number {
  return Math.max(0, Math.ceil((until - now()) / SECOND_MS));
}

export async function toggleCardReveal(card: BankCard): Promise<void> {
  const key = tileKey(card.bankMc, card.id);
  // A successful delete means the card was showing, so this press hides it and never asks the
  // bank. If it was the last one, the next tick finds the map empty and stops the timer.
  if (!revealedCards.delete(key)) {
    const isCurrent = watchCompany();
    const details = await revealCardDetails(card, card.bankMc);
    // The person may have moved to another company during the wait. The details are then dropped
    // and nothing is redrawn.
    if (!details || !isCurrent()) return;
    revealedCards.set(key, { ...details, until: now() + details.seconds * SECOND_MS });
    revealTicker ??= setInterval(tick, SECOND_MS);
  }
  bankSignals().walletChanged({ animate: false });
}

function tick(): void {
  const ended = [...revealedCards].filter(([, reveal]) => secondsLeft(reveal) === 0);
  for (const [key] of ended) revealedCards.delete(key);
  if (revealedCards.size === 0) {
    clearInterval(revealTicker);
    revealTicker = undefined;
  }
  // The strip is rebuilt only when a card has ended. Otherwise just the counters' text changes
  // each second.
  if (ended.length > 0) {
    bankSignals().walletChanged({ animate: false });
  } else {
    writeSeconds('.kp-seconds', 's');
    writeSeconds('.wallet-seconds', ' s');
  }
}

function writeSeconds(selector: string, unit: string): void {
  for (const counter of document.querySelectorAll(selector)) {
    const { bank, cardId = '' } = counter.closest<HTMLElement>('[data-card-id]')?.dataset ?? {};
    const reveal = revealedCards.get(tileKey(Number(bank), cardId));
    if (reveal) counter.textContent = `${secondsLeft(reveal)}${unit}`;
  }
}
