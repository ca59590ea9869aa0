// Scripts of templates run in a worker inside this one. The page server sends this file with a policy that forbids all
// loading, which the inner worker inherits; and since its code comes as a data address it has no origin, and with that
// neither storage nor a way to other pages. A worker started by the page itself would have both.
onmessage = ({ data: code }) => {
  const inner = new Worker(`data:text/javascript,${encodeURIComponent(code)}`, { type: 'module' })
  onmessage = ({ data }) => inner.postMessage(data)
  inner.onmessage = ({ data }) => postMessage(data)
}
