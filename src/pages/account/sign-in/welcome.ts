import { pageEdition } from '#pages/navigation/edition';
import { sleep } from '#shared/clock';
import { openCover } from '../cover';
import { renderWelcomeStage } from '../welcome';
import { appName, joinOfferInTime } from './sheet';
import { welcomeHint } from './words';

const FADE_MS = 320;

/** Answers when the person goes on. Someone who is signed in to another of the maker's apps needs no welcome. */
export async function showWelcomeBeforeSignIn(): Promise<void> {
  if (await joinOfferInTime()) return;
  const { element, close } = openCover(`Welcome to Tolvik ${appName()}`, 'tc-welcome');
  await new Promise<void>((onPrimary) => {
    renderWelcomeStage(element, { primaryLabel: 'Sign in', hint: welcomeHint(pageEdition()), onPrimary });
  });
  element.classList.add('leaving');
  await sleep(FADE_MS);
  close();
}
