/** The QR code beside the form. The core polls and renews it; the card starts and stops the run and shows its states. */
import { Check, Smartphone } from 'lucide';
import type { QrProgress } from '#core/sign-in/methods/qr';
import { orNull } from '#pages/kit/answers';
import { bridge } from '#pages/kit/bridge';
import { type Action, linkButton } from '#pages/kit/button';
import { el, fill } from '#pages/kit/el';
import { type Icon, icon } from '#pages/kit/icon';
import { until } from '#pages/kit/lifetime';
import { qrPicture } from '#pages/kit/qr';
import type { SignInSheet } from '../steps';

const TITLE = 'Sign in with QR code';

/** Keeps a code beside the form for as long as one of these steps is shown. */
export function attachQrCard(sheet: SignInSheet, steps: readonly HTMLElement[]): void {
  // Turned off for the rest of this sheet once the service answers that QR sign-in is closed.
  let qrAllowed = true;
  /** Each run is its own object, so that a late answer can tell that it was overtaken. */
  let run: { drawn: string | null } | null = null;
  // Renewing ends the old run first, because `start` does nothing while there is one.
  const view = qrView(() => {
    stop();
    return start();
  });

  async function start(): Promise<void> {
    // A run that is already going is kept, so moving from the e-mail to the password step does not
    // change the code.
    if (!qrAllowed || run) return;
    const started = { drawn: null };
    run = started;
    view.reset();
    const answer = await orNull(bridge.signinQrStart());
    // If the card was stopped and started again during the wait, `run` is a newer object and this
    // answer is dropped. Comparing with null would not notice that.
    if (run !== started) return;
    if (answer?.ok) return draw(answer.qr);
    // The run is over in each case below. Clearing it lets the renew link or the next step begin
    // another.
    run = null;
    if (!answer) {
      view.fail('No internet — the QR code shows once this computer is online.');
    } else if (answer.closed) {
      qrAllowed = false;
      view.node.remove();
    } else if (answer.error) {
      view.fail(answer.error);
    }
  }

  function stop(): void {
    // The core is told to stop only when there is a run, and a failure to reach it is ignored.
    if (run) void orNull(bridge.signinQrStop());
    run = null;
  }

  async function draw(address: string | null): Promise<void> {
    // Progress reports can repeat the same address. It is noted before the drawing starts, so a
    // repeat does not draw it twice, and a report without an address leaves the present picture
    // alone.
    if (!run || !address || address === run.drawn) return;
    run.drawn = address;
    const picture = await qrPicture(address);
    // Drawing takes time. If the run stopped or a newer address came in meanwhile, this picture is
    // out of date and is thrown away.
    if (run?.drawn !== address) return;
    if (picture) view.showCode(picture);
    else view.say('The QR code could not be drawn — use your email for now.', 'bad');
  }

  // Handles the reports from the core. After a stop only the sign-in itself is still listened to;
  // other late reports would write on a card that is put away.
  function follow({ state, qr, message, verified }: QrProgress): void {
    // Once approved on the phone, this Mac is signed in, even if another step is shown by then.
    if (!run && state !== 'signed-in') return;
    // A refusal does not end the run: the veil is lifted, the reason is shown and the code can be
    // scanned again. Plain waiting clears the sentence with an empty one.
    if (state === 'waiting' || state === 'refused') {
      view.unveil();
      view.say(state === 'refused' ? message || 'Refused on your phone — nothing was signed in.' : '', 'bad');
      void draw(qr);
    } else if (state === 'confirming') {
      view.veil(Smartphone, 'Check your phone');
      view.say('Approve this computer on your phone — Tolvik asks you there.');
    } else if (state === 'signed-in' && verified) {
      // Cleared before `finish`, so that when the sheet ends, `stop` finds no run and does not
      // call the core for one that has finished.
      run = null;
      view.veil(Check, 'Signed in');
      sheet.finish({ outcome: 'signed-in', verified });
    } else if (state === 'failed' || state === 'error') {
      run = null;
      view.fail(message || 'The QR code stopped working — show a new one.');
    }
  }

  until(sheet.signal, bridge.onSigninQr(follow), stop);
  // The steps decide about the run: a listed step puts the card up and starts it, another step
  // takes the card away and stops it.
  sheet.onStep((shown) => {
    if (qrAllowed && steps.includes(shown)) {
      // Between two listed steps the card is already in place and is not appended again.
      if (!view.node.isConnected) sheet.card.append(view.node);
      void start();
    } else {
      view.node.remove();
      stop();
    }
  });
}

/**
 * Builds the card and returns the few changes its owner may make. It knows nothing of runs or
 * addresses; the states "waiting", "drawn" and "failed" are left on `box` as data.
 */
function qrView(onRenew: Action) {
  const veil = el('div', { class: 'tcs-veil' });
  const boxName = 'QR code to sign in with Tolvik on your phone';
  const box = el('div', { class: 'tca-qr', role: 'img', 'aria-label': boxName }, veil);
  const status = el('p', { class: 'k-toned', role: 'status' });
  const renew = linkButton('Show a new code', onRenew);
  const how = el('p', {}, 'Scan it with Tolvik on your phone ', el('span', {}, '(Me → Scan to sign in).'));
  const say = (sentence: string, tone: 'neutral' | 'bad' = 'neutral') => {
    status.textContent = sentence;
    status.dataset.tone = tone;
  };
  return {
    node: el('aside', { class: 'tcs-qr', 'aria-label': TITLE }, box, el('h2', {}, TITLE), how, status, renew),
    say,
    veil: (drawing: Icon, words: string) => fill(veil, icon(drawing, { size: 28 }), words),
    unveil: () => fill(veil),
    reset() {
      fill(veil);
      // Leaves the veil as the only content, which takes the old code away before a new one
      // arrives.
      fill(box, veil);
      box.dataset.state = 'waiting';
      renew.hidden = true;
      say('');
    },
    showCode(picture: HTMLImageElement) {
      // Filling replaces the content, so the veil is put in again after the picture. Without it a
      // later `veil` would write into an element that is no longer on the card.
      fill(box, picture, veil);
      box.dataset.state = 'drawn';
    },
    fail(sentence: string) {
      fill(veil);
      box.dataset.state = 'failed';
      // The link for a new code appears with a failure and is hidden again by `reset`.
      renew.hidden = false;
      say(sentence, 'bad');
    },
  };
}
