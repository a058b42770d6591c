// Matching a pattern from an agent can take forever, so it runs in a worker.
onmessage = ({
  data: { id, pattern, text },
}: MessageEvent<{ id: number; pattern: string; text: string }>) => {
  let fits = true
  try {
    fits = new RegExp(pattern).test(text)
  } catch {}
  postMessage({ id, fits })
}
postMessage('ready')
