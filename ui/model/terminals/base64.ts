type WithFromBase64 = typeof Uint8Array & { fromBase64?: (text: string) => Uint8Array }

/** The bytes of a base64 text, behind those of a prefix. */
export function decodeBase64(text: string, prefix: readonly number[] = []): Uint8Array {
  const native = (Uint8Array as WithFromBase64).fromBase64
  if (native && !prefix.length) return native(text)
  const binary = native ? null : atob(text)
  const decoded = native?.(text)
  const length = decoded?.length ?? binary!.length
  const bytes = new Uint8Array(prefix.length + length)
  bytes.set(prefix)
  if (decoded) bytes.set(decoded, prefix.length)
  else for (let i = 0; i < length; i++) bytes[prefix.length + i] = binary!.charCodeAt(i)
  return bytes
}
