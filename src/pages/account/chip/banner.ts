/** The line across the top of the window while the sign-in has expired or was revoked. */
import { button } from '#pages/kit/button';
import { plainDot } from '#pages/kit/chip';
import { el } from '#pages/kit/el';
import { muted } from '#pages/kit/text';
import { region } from '#pages/navigation/frame';
import { getStatus, openSignInAgain } from '../identity';
import { hasLapsed, signInAgainWords } from '../identity/words';

/**
 * Null while the banner is not on the page.
 */
let shown: { banner: HTMLElement; message: HTMLElement } | null = null;

/**
 * Can be called repeatedly: a lapsed sign-in places the banner once and later calls renew its
 * words. A restored one removes it and clears the reference, so that the next lapse builds a new
 * banner.
 */
export function paintBanner(): void {
  const status = getStatus();
  if (!hasLapsed(status)) {
    shown?.banner.remove();
    shown = null;
    return;
  }
  shown ??= placeBanner();
  shown.message.textContent = signInAgainWords(status?.state);
}

function placeBanner(): { banner: HTMLElement; message: HTMLElement } {
  const message = el('span');
  const banner = el(
    'div',
    { id: 'tc-session-banner', role: 'status', 'data-tone': 'warn' },
    plainDot('warn'),
    el('p', {}, message, muted(' Your data on this Mac is still here.')),
    button('Sign in…', { onClick: openSignInAgain }),
  );
  region('tc-main').prepend(banner);
  return { banner, message };
}
