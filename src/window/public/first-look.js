// Runs before the first frame: the window opens in the colours in which it was left.
try {
  const look = JSON.parse(localStorage.getItem('yorv.look') || '{}')
  for (const name in look) if (look[name]) document.documentElement.setAttribute(name, look[name])
} catch {}
