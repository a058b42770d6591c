/**
 * Types the event loop, whose promise never resolves because it keeps reconnecting.
 */
export default function createOrvoStream(
  scope: typeof globalThis,
  headers: Record<string, string>,
  onEvent: (event: object) => void,
): Promise<never>
