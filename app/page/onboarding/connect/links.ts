import { openExternalLink } from '../../foundation/open-external-link';

const brokerLinks = {
  alpacaDashboard: 'https://app.alpaca.markets/paper/dashboard/overview',
  alpacaSignUp: 'https://alpaca.markets',
  ibGatewayDownload: 'https://www.interactivebrokers.com/en/trading/ibgateway-stable.php',
};

export const openBrokerLink = (link: keyof typeof brokerLinks): void =>
  void openExternalLink(brokerLinks[link]);
