import { agentTexts } from './agent-texts';
import { brokerTexts } from './broker-texts';
import { orderTexts } from './order-texts';
import { safetyTexts } from './safety-texts';
import { strategyTexts } from './strategy-texts';

/** What server and strategies tell a trading user, by its code. */
export const codedTexts = {
  ...orderTexts,
  ...brokerTexts,
  ...strategyTexts,
  ...safetyTexts,
  ...agentTexts,
};
