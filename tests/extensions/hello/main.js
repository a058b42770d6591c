const count = async () => (await orvo.get('count')) ?? 0
export const request = ({ ask }) => (ask === 'count' ? count() : null)
export const commands = {
  greet: async ({ projectId }) => {
    const n = (await count()) + 1
    await orvo.set('count', n)
    await orvo.emit({
      kind: 'greeted',
      id: `g${n}`,
      urgency: 'update',
      title: `Hello number ${n}`,
      projectId,
      paneId: 'main',
    })
    return { message: `Hello number ${n}` }
  },
}
