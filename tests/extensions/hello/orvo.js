const port = await new Promise(done =>
  addEventListener('message', e => e.data?.type === 'orvo:connect' && done(e.ports[0])),
)
const replies = new Map(),
  events = new Map()
let last = 0
port.onmessage = ({ data }) =>
  (data.type === 'event' ? events.get(data.subscriptionId) : replies.get(data.id))?.(data)
export const call = async (method, args) => {
  const id = ++last
  const { value, error } = await new Promise(done => {
    replies.set(id, done)
    port.postMessage({ type: 'call', id, method, ...(args && { args }) })
  })
  replies.delete(id)
  if (error) throw new Error(error)
  return value
}
const paint = ({ scheme, tokens }) =>
  Object.assign(document.documentElement.style, {
    colorScheme: scheme,
    color: tokens['--ui-text'],
    background: tokens['--ui-bg'],
  })
paint(await call('getTheme')) // the frame is shown after this call
events.set(1, ({ value }) => paint(value))
await call('onThemeChange', { subscriptionId: 1 })
