/** Lets the person at the terminal play the phone that scans the app's QR code. */
import { createInterface } from 'node:readline';
import type { Sandbox } from '#sandbox/sandbox';
import { errorText } from '#shared/errors';
import { isKeyOf } from '#shared/values';
import { DEMO_PEOPLE } from './people';

export function playPhoneAtTerminal({ network: { handoffs } }: Sandbox): void {
  console.log('To answer a QR code as the phone would, type a role (such as "owner") or "not me".');
  createInterface({ input: process.stdin }).on('line', (line) => {
    const answer = line.trim().toLowerCase();
    try {
      if (isKeyOf(answer, DEMO_PEOPLE)) handoffs.allow(DEMO_PEOPLE[answer]);
      else if (answer === 'not me') handoffs.refuse();
    } catch (error) {
      console.log(errorText(error));
    }
  });
}
