import { createSocket } from 'node:dgram'

// A name server that knows no name. It prints each one for which it is asked.
const server = createSocket('udp4')
server.on('message', (question, { port, address }) => {
  const labels = []
  for (let at = 12; question[at] > 0; at += question[at] + 1)
    labels.push(question.toString('latin1', at + 1, at + 1 + question[at]))
  console.log(labels.join('.'))
  const answer = Buffer.from(question)
  answer.writeUInt16BE(0x8183, 2)
  server.send(answer, port, address)
})
server.bind(53, '127.0.0.1')
