// Loads the official clients and the library `ai` from the folder where `run` installs them.

import { createRequire } from 'node:module';

const installed = createRequire(new URL('cache/', import.meta.url));
export const { OpenAI } = installed('openai');
export const { Anthropic } = installed('@anthropic-ai/sdk');
export const ai = { ...installed('ai'), ...installed('@ai-sdk/openai') };
