import type { DesktopNotification, Notifications } from '../host';
import { standardAddition } from './macos-dialogs';
import { type Desktop, findTool, runTool } from './tools';

const CLICK_ACTION = 'default';

export interface AppIdentity {
  name: string;
  identifier: string;
}

export function createNotifications(desktop: Desktop, identity: AppIdentity): Notifications {
  return {
    isSupported: () => desktop === 'macos' || findTool('notify-send') !== null,
    show(notification) {
      const shown =
        desktop === 'macos'
          ? standardAddition('displayNotification', { withTitle: notification.title }, notification.body)
          : notifySend(notification, identity);
      // A notice that the system will not show must not disturb the work that it reports on.
      shown.catch(() => {});
    },
  };
}

async function notifySend(notification: DesktopNotification, identity: AppIdentity): Promise<void> {
  const { title, body, urgent, onClick } = notification;
  const args = [
    `--app-name=${identity.name}`,
    `--hint=string:desktop-entry:${identity.identifier}`,
    `--urgency=${urgent ? 'critical' : 'normal'}`,
    '--',
    title,
    // The body is read as markup.
    body.replaceAll('&', '&amp;').replaceAll('<', '&lt;'),
  ];
  if (onClick) {
    const { status, output } = await runTool('notify-send', [`--action=${CLICK_ACTION}=Open`, ...args]);
    if (output === CLICK_ACTION) queueMicrotask(onClick);
    // An older notify-send refuses actions; the notice is then shown without one.
    if (status === 0) return;
  }
  await runTool('notify-send', args);
}
