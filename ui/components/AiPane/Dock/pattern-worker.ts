// A pattern from outside can take forever; here it blocks nobody.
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
