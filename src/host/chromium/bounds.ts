/*
 * Reads, sets and centres the bounds of a browser window over the DevTools protocol. The window is
 * looked up from the target the session is attached to, so the session must be that of a page in
 * the window meant.
 */
import type { CDPSession, Protocol } from 'puppeteer-core';
import type { Size } from '../host';

export async function readBounds(session: CDPSession): Promise<Protocol.Browser.Bounds> {
  return (await session.send('Browser.getWindowForTarget')).bounds;
}

export async function setBounds(session: CDPSession, bounds: Protocol.Browser.Bounds): Promise<void> {
  const { windowId } = await session.send('Browser.getWindowForTarget');
  await session.send('Browser.setWindowBounds', { windowId, bounds });
}

/** On a small screen the window shrinks, though never below its smallest size. */
export async function centreOnScreen(session: CDPSession, size: Size, smallest: Size): Promise<void> {
  const { result } = await session.send('Runtime.evaluate', {
    expression: '[screen.availLeft, screen.availTop, screen.availWidth, screen.availHeight]',
    returnByValue: true,
  });
  const [left, top, screenWidth, screenHeight]: [number, number, number, number] = result.value;
  // The smallest size is applied last and so wins over the screen: a wish for 1024 gives 800 on a
  // screen of 800, but 380 on one of 300 when 380 is the smallest.
  const width = Math.max(smallest.width, Math.min(size.width, screenWidth));
  const height = Math.max(smallest.height, Math.min(size.height, screenHeight));
  // A window larger than the screen gets no negative margin, which keeps its top left corner in
  // view.
  const margin = (room: number, length: number) => Math.max(0, Math.floor((room - length) / 2));
  await setBounds(session, {
    width,
    height,
    left: left + margin(screenWidth, width),
    top: top + margin(screenHeight, height),
  });
}
