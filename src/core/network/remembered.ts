/** Facts that the service sends again with every refresh, so that failing to keep one is never worth an error. */
import { log } from '#core/base/log';
import { textSetting } from '#core/store/settings';
import { errorText } from '#shared/errors';
import { parseJson } from '#shared/values';

/** Null when nothing usable is stored. */
export function recall(key: string): unknown {
  try {
    return parseJson(textSetting(key).get());
  } catch (error) {
    log.debug(`[network] ${key} not read: ${errorText(error, 120)}`);
    return null;
  }
}

export function remember(key: string, value: object): void {
  try {
    textSetting(key).set(JSON.stringify(value));
  } catch (error) {
    log.debug(`[network] ${key} not kept: ${errorText(error, 120)}`);
  }
}
