/*
 * Answers `/api/health` on the loopback port from `PORT`, with little beyond loading Express and
 * Socket.IO and starting to listen.
 */
import { createServer } from 'node:http';
import process from 'node:process';
import express from 'express';
import { Server } from 'socket.io';

const application = express();
application.get('/api/health', (_request, reply) => void reply.json({ success: true }));
const httpServer = createServer(application);
new Server(httpServer);
httpServer.listen(Number(process.env.PORT), '127.0.0.1');
