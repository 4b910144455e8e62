import { SERVICE_NAME } from '#shared/addresses';
import { type Failure, failed } from '../../bills/client/transport';

/** `what` can only be done online: "the question goes". It isn't kept, so the person has to know that they do it again. */
export function offline(what: string): Failure {
  const error = `No connection to ${SERVICE_NAME} — ${what} when you are online. Nothing was sent, so try again then.`;
  return { ...failed(error), offline: true };
}
