// A child process that does what its first message says.
let ignoresStop = false

process.on('message', ({ t, reqId, ...orders }) => {
  if (t === 'init') begin(orders)
  else if (t === 'diag') process.send({ t: 'diag' })
  else if (t === 'echo') process.send({ t: 'echoed', reqId, text: orders.text })
  else if (t === 'stop' && !ignoresStop) process.send({ t: 'last words' }, () => process.exit(0))
})
process.on('disconnect', () => process.exit(0))

function begin({ deaf = false, exit, hang }) {
  ignoresStop = deaf
  process.send({ t: 'ready' })
  process.send({ t: 'log', level: 'info', msg: `for ${process.env.SERVES}` }, () => {
    if (exit !== undefined) process.exit(exit)
    while (hang);
  })
}
