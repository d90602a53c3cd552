import { defineTexts } from '../define-texts';

/** About the tools that answer AI requests. */
export const agentTexts = defineTexts({
  AGENT_NOT_INSTALLED: {
    en: "{{agent}} isn't installed on this computer. Install it, or choose another AI.",
    he: '{{agent}} לא מותקן במחשב הזה. התקינו אותו, או בחרו AI אחר.',
  },
});
