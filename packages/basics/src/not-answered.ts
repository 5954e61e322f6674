/** What people read of a write that left for its device and got no answer: it may have been carried out all the same. */
export function notAnswered(cause: string): string {
  return `sent, but not answered (${cause}). The device may have the value.`
}
