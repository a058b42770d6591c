// Matches texts in a worker: a regular expression from an agent can take forever, which would freeze the page.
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
