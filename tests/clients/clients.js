// The official clients, from the folder where `run` installs them.

import { createRequire } from 'node:module';

const installed = createRequire(new URL('cache/', import.meta.url));
export const { OpenAI } = installed('openai');
export const { Anthropic } = installed('@anthropic-ai/sdk');
