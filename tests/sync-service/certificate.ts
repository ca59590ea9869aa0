import { execFileSync } from 'node:child_process'
import { createHash, X509Certificate } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

const OPTIONS = '-x509 -newkey rsa:2048 -nodes -days 30 -subj /CN=sync -addext subjectAltName=IP:127.0.0.1'

/**
 * Returns the certificate of a folder, which is created at the first start. A restart keeps it, since running programs
 * trust only this one.
 */
export function certificateIn(folder: string) {
  const [key, path] = [join(folder, 'key.pem'), join(folder, 'certificate.pem')]
  if (!existsSync(path)) {
    execFileSync('openssl', ['req', ...OPTIONS.split(' '), '-keyout', key, '-out', path], { stdio: 'ignore' })
  }
  const certificate = readFileSync(path)
  const publicKey = new X509Certificate(certificate).publicKey.export({ type: 'spki', format: 'der' })
  return { path, key: readFileSync(key), certificate, keyHash: createHash('sha256').update(publicKey).digest('base64') }
}
