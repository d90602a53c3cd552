/** Error reports carry the user's token, so they go only to encrypted or loopback addresses. */
export function mayReceiveToken(address: string): boolean {
  return /^(https:\/\/[^/\\]|http:\/\/(127\.0\.0\.1|localhost)(:\d+)?([/?#]|$))/i.test(address);
}
