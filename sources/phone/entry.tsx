import { mountAppRoot } from "@zanvo/zoda/platform/appRoot";
import { Text } from "react-native";

mountAppRoot(() => <Text>Zanvo</Text>);
