import { openExternalLink } from '../open-external-link';

const brokerLinks = {
  alpacaDashboard: 'https://app.alpaca.markets/paper/dashboard/overview',
  alpacaLiveDashboard: 'https://app.alpaca.markets/live/dashboard/overview',
  alpacaSignUp: 'https://alpaca.markets',
  ibGatewayDownload: 'https://www.interactivebrokers.com/en/trading/ibgateway-stable.php',
};

/** Opens a broker's web page in the user's browser. */
export const openBrokerLink = (link: keyof typeof brokerLinks): void =>
  void openExternalLink(brokerLinks[link]);
