/** The bank's name for the channel of a one-time code is a word, except the one for its own app. */
export function channelName(channel: string): string {
  return channel.toLowerCase() === 'nativeapp' ? 'the Tolvik app' : channel;
}
