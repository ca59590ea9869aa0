const escapeHtml = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')

/** What the tab of the vendor's sign-in shows at its end. */
export function renderOAuthResultPage(title: string, message: string): string {
  const [heading, paragraph] = [escapeHtml(title), escapeHtml(message)]
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${heading}</title>
<style>
body { margin: 0; min-height: 100vh; display: grid; place-content: center; gap: 12px; padding: 24px; box-sizing: border-box;
  text-align: center; background: #17161a; color: #f3f1ee; font: 16px/1.5 system-ui, sans-serif }
h1 { margin: 0; font-size: 24px; font-weight: 600 }
p { margin: 0; max-width: 44ch; color: #b9b5bd }
</style>
</head>
<body>
<h1>${heading}</h1>
<p>${paragraph}</p>
</body>
</html>
`
}
